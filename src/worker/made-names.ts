// Which spelling does the schema use for a name that was typed in other letters? SQLite and DuckDB ignore
// the case of names, but a key or trigger keeps what was typed, while the rest of Ketrel compares names
// letter by letter.

/** Returns a function that finds the schema's own spelling of a name; an unknown name stays as it is. */
export function madeNames(names: Iterable<string>): (typed: string) => string {
  const made = new Map([...names].map((name) => [folded(name), name]))
  return (typed) => made.get(folded(typed)) ?? typed
}

/** Lowers only A to Z: SQLite and DuckDB know no case for other letters. */
function folded(name: string): string {
  return name.replace(/[A-Z]/g, (letter) => letter.toLowerCase())
}
