// SQLite keeps a column's type as it was written. Under which name do we show it, and format its cells?

/** Empty for a column without a type. */
export function sqliteTypeName(declared: string | null | undefined): string {
  const type = (declared ?? '').trim().toLowerCase()
  const base = type.replace(/^([^(]*)\(.*\)/s, '$1').trim()
  if (/^bool(ean)?$/.test(base)) return 'boolean'
  if (/^jsonb?$/.test(base)) return base
  if (/^(datetime|timestamp)/.test(base)) return 'timestamp'
  if (base === 'date' || base === 'time') return base
  // From here on in the order of SQLite's own rules for the affinity of a type.
  if (base.includes('int')) return /^(unsigned )?bigint$/.test(base) ? 'bigint' : 'integer'
  if (/char|clob|text/.test(base)) return 'text'
  if (base.includes('blob')) return 'bytea'
  if (/real|floa|doub/.test(base)) return 'real'
  if (/numeric|decimal/.test(base)) return 'numeric'
  return base
}
