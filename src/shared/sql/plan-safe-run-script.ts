// Can this text be a Safe Run? The workbench asks before it sends one, the worker before it runs one.

import { SAFE_RUN_MAX_STATEMENTS } from '../safe-run/safe-run-records'
import { looksLikeWriteSql } from './looks-like-write-sql'
import { parseDml } from './parse-dml'
import { splitSqlStatements } from './split-statements'
import { codeStart } from './sql-reading'

export type SafeRunPlan =
  | { readonly ok: true; readonly statements: string[] }
  | { readonly ok: false; readonly message: string }

export const SAFE_RUN_SINGLE_REFUSAL =
  'Safe Run is for INSERT, UPDATE, DELETE and MERGE statements. Use Run for anything else.'

export function planSafeRunScript(sql: string): SafeRunPlan {
  const statements = splitSqlStatements(sql)
  const refuse = (message: string) => ({ ok: false, message }) as const
  if (statements.length === 0) return refuse('There is nothing to run.')
  if (statements.length > SAFE_RUN_MAX_STATEMENTS) {
    return refuse(
      `A Safe Run takes at most ${SAFE_RUN_MAX_STATEMENTS} statements; ` +
        `this script has ${statements.length}. Nothing was run.`,
    )
  }
  for (const [index, statement] of statements.entries()) {
    const refusal = safeRunRefusal(statement)
    if (refusal === null) continue
    if (statements.length === 1) return refuse(SAFE_RUN_SINGLE_REFUSAL)
    return refuse(
      `Statement ${index + 1} ${refusal}. A Safe Run script takes only INSERT, UPDATE, DELETE ` +
        'and MERGE statements. Nothing was run.',
    )
  }
  return { ok: true, statements }
}

/** Why one statement cannot be part of a Safe Run, as the end of a sentence about it. */
export function safeRunRefusal(sql: string): string | null {
  const { kind } = parseDml(sql)
  if (kind === 'cte') return looksLikeWriteSql(sql) ? null : 'only reads, it changes no data'
  if (kind !== 'other') return null
  const word = headWord(sql)
  return word ? `is a ${word} statement` : 'is not an INSERT, UPDATE, DELETE or MERGE'
}

function headWord(sql: string): string {
  return /^[\s(]*([A-Za-z_]+)/.exec(sql.slice(codeStart(sql)))?.[1]?.toUpperCase() ?? ''
}
