// What a Safe Run leaves in the history: the statements that a commit makes permanent, which may be
// fewer than the user submitted.

import type { SafeRunReport } from '../../shared/safe-run/safe-run-records'

export interface SafeRunRecord {
  readonly runId: string
  readonly sql: string // as submitted
  readonly executedAt: number
  readonly scripted: boolean
  readonly scriptSize: number
  readonly statements: readonly KeptStatement[]
}

export interface KeptStatement {
  readonly index: number // from 1, in the script
  readonly sql: string
  readonly affected: number
  readonly durationMs: number
}

/** `previous` is the record before the last statement was undone. */
export function recordOfReport(
  report: SafeRunReport,
  sql: string,
  executedAt: number,
  previous?: SafeRunRecord,
): SafeRunRecord {
  const { runId, steps, affected, durationMs } = report
  if (!steps) {
    const statements = [{ index: 1, sql, affected, durationMs }]
    return { runId, sql, executedAt, scripted: false, scriptSize: 1, statements }
  }
  return {
    runId,
    sql,
    executedAt,
    scripted: true,
    scriptSize: Math.max(previous?.scriptSize ?? 0, steps.length),
    statements: steps
      .filter(({ status }) => status === 'done')
      .map(({ index, statement, affected, durationMs }) => {
        return { index, sql: statement, affected, durationMs }
      }),
  }
}

export function historySql({ sql, scripted, scriptSize, statements }: SafeRunRecord): string {
  if (!scripted || statements.length === scriptSize) return sql
  const indexes = statements.map(({ index }) => index).join(', ')
  const heading = `-- Safe Run committed ${statements.length} of ${scriptSize} statements (${indexes})`
  return [heading, ...statements.map((statement) => `${statement.sql};`)].join('\n')
}
