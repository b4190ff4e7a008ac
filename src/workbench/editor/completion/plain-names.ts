// Which names may be written as they are, and which need quotes?

import type { SqlEngine } from '../../../shared/engines/engine-caps'
import { isReservedWord } from '../../../shared/sql/reserved-words'
import { sqlWords } from '../sql-words'

export function needsQuotes(name: string, engine: SqlEngine): boolean {
  // PostgreSQL turns names without quotes into lower case, so it needs quotes around names with capitals.
  const isPlain = engine === 'postgres' ? /^[a-z_][a-z0-9_$]*$/ : /^[A-Za-z_][A-Za-z0-9_]*$/
  return !isPlain.test(name) || isReservedWord(name, engine)
}

const keywordSets = new Map<SqlEngine, ReadonlySet<string>>()

export function keywordSet(engine: SqlEngine): ReadonlySet<string> {
  const known = keywordSets.get(engine)
  if (known) return known
  const made = new Set(sqlWords(engine).keywords)
  keywordSets.set(engine, made)
  return made
}
