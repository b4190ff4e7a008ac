// A text in a CSV column that its type does not fit. It first shows when a query reads it, and travels in the
// message of DuckDB's error, which is all that a query can raise.

import { singleQuoted } from '../../shared/engines/text-literals'
import { errorText } from '../../shared/errors/error-text'

export interface MisfitColumn {
  readonly view: string
  readonly at: number // counted from the left
  readonly type: string
}

export interface Misfit extends MisfitColumn {
  readonly value: string
}

export function misfitSql({ view, at, type }: MisfitColumn, text: string): string {
  return `error(${singleQuoted(`misfit ${JSON.stringify({ view, at, type })}\n`)} || ${text})`
}

export function misfitOf(error: unknown): Misfit | undefined {
  const found = /misfit (\{.*\})\n(.*)$/s.exec(errorText(error))
  return found ? { ...(JSON.parse(found[1]!) as MisfitColumn), value: found[2]! } : undefined
}
