// Looks up what a table holds for an engine whose name came from outside, as plain text. The tables themselves
// have an entry for every engine, so that the compiler names the one that was forgotten.

/** Undefined for a missing engine, and for one that the table does not know. */
export function ofEngine<Entry>(
  table: Readonly<Record<string, Entry>>,
  engine: string | null | undefined,
): Entry | undefined {
  return engine != null && Object.hasOwn(table, engine) ? table[engine] : undefined
}
