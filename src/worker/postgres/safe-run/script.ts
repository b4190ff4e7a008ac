// A Safe Run of several statements. Each has a savepoint of its own, so that a failed one leaves those
// before it for review, and the last one that ran can be undone by itself.

import { errorText } from '../../../shared/errors/error-text'
import {
  SAFE_RUN_ROW_CAP,
  SAFE_RUN_TOTAL_BYTES,
  SAFE_RUN_TOTAL_ROW_CAP,
  type SafeRunBodyFields,
  type SafeRunReport,
  type SafeRunStep,
} from '../../../shared/safe-run/safe-run-records'
import { parseDml } from '../../../shared/sql/parse-dml'
import { AtomicChange } from '../atomic-change'
import { withFailureDetails } from '../failure-details'
import { runStatement, type StatementRun } from './run-statement'

const MAX_NOTICES_PER_STEP = 5
const MAX_NOTICE_CHARS = 300
const SCRIPT_NOTE =
  'Statements ran in order in one transaction. Each statement sees the changes made by the ones before ' +
  'it, so its BEFORE rows are as of that point.'

export const CANCELLED_MESSAGE = 'Cancelled before it finished. Nothing was saved.'

export interface Script {
  readonly text: string
  steps: SafeRunStep[] // without those that were undone
  readonly failedAt: number | null
  /**
   * Keyed by the step's `index`, which counts from 1, not by its place in `steps`, since that list
   * gets shorter when a step is undone. A failed step has no entry.
   */
  readonly changes: ReadonlyMap<number, AtomicChange> // of the steps that are done
}

export async function runScript(
  run: StatementRun,
  text: string,
  statements: readonly string[],
): Promise<Script> {
  // Every statement starts out as `notRun`, so those behind a failed one still show up in the
  // result.
  const steps = statements.map((statement, at) => emptyStep(at + 1, statement))
  const changes = new Map<number, AtomicChange>()
  const budget = { bytes: SAFE_RUN_TOTAL_BYTES }
  const kept = { before: 0, after: 0 }
  let failedAt: number | null = null
  for (const [at, statement] of statements.entries()) {
    if (run.isCancelled()) throw new Error(CANCELLED_MESSAGE)
    const index = at + 1
    // Begun outside the `try`, so that a failure here goes straight to the caller and is not
    // reported as a failed step.
    const change = await AtomicChange.begin(run.session, `ketrel_sr_${index}`)
    // Drops what was waiting, so that the step lists only notices that come from here on.
    takeNotices(run)
    // The larger of the two sums counts against the total, not both together. With 30 BEFORE rows
    // and 50 AFTER rows kept so far, this statement may keep the total cap less 50, but no more
    // than the cap for one statement.
    const keptRows = Math.max(kept.before, kept.after)
    const rows = Math.max(0, Math.min(SAFE_RUN_ROW_CAP, SAFE_RUN_TOTAL_ROW_CAP - keptRows))
    try {
      const body = await runStatement(run, parseDml(statement), { rows, budget })
      steps[at] = doneStep(index, body, takeNotices(run))
      changes.set(index, change)
      kept.before += body.before?.length ?? 0
      kept.after += body.after.length
    } catch (error) {
      // A cancelled statement fails with an error too, so the cancellation is looked at first.
      // Otherwise it would be reported as a failed step.
      if (run.isCancelled()) throw new Error(CANCELLED_MESSAGE, { cause: error })
      const message = errorText(error)
      // No earlier step is left to review, so the whole run fails. Only the throw happens here;
      // ending the transaction is left to the caller.
      if (index === 1) {
        throw new Error(`Statement 1 failed and was rolled back: ${message}. Nothing was saved.`, {
          cause: error,
        })
      }
      // Until the savepoint is rolled back, the server refuses everything else in the transaction,
      // and the earlier steps could not be kept. When that fails too, the statement's own error is
      // what the caller gets.
      try {
        await change.undo()
      } catch {
        throw error
      }
      const told = errorText(withFailureDetails(error))
      const failed = { status: 'failed', error: told, notices: takeNotices(run) } as const
      steps[at] = { ...emptyStep(index, statement), ...failed }
      failedAt = index
      break
    }
  }
  return { text: text.trim(), steps, failedAt, changes }
}

export function doneSteps({ steps }: Script): SafeRunStep[] {
  return steps.filter(({ status }) => status === 'done')
}

/**
 * After steps 1 and 2 are done and 3 has failed, this undoes 2 and leaves 1 and 3 in the list; the
 * next call undoes 1. It must go from the last to the first, since rolling back to a savepoint
 * also undoes all that came after it. The step leaves the list only once its undo has succeeded.
 */
export async function undoLastStep(script: Script): Promise<void> {
  const last = doneSteps(script).at(-1)
  if (!last) return
  await script.changes.get(last.index)?.undo()
  script.steps = script.steps.filter((step) => step !== last)
}

/** What the script did as a whole; its rows stand in the steps. */
export function scriptBody(
  script: Script,
): SafeRunBodyFields & Pick<SafeRunReport, 'steps' | 'failedAt'> {
  const { text, steps, failedAt } = script
  const done = doneSteps(script)
  // Needs at least one step, since the first gives the kind. Steps that failed or did not run add
  // nothing to the duration, as theirs is 0.
  return {
    ...emptyBody(text),
    kind: steps[0]!.kind,
    affected: done.reduce((sum, { affected }) => sum + affected, 0),
    affectedExact: done.every(({ affectedExact }) => affectedExact),
    note: SCRIPT_NOTE,
    durationMs: steps.reduce((sum, { durationMs }) => sum + durationMs, 0),
    steps,
    failedAt,
  }
}

/**
 * A side is truncated when the statement counted more rows than it kept: a total of 120 with 50
 * rows kept gives true. A `before` of null counts as 0 rows.
 */
function doneStep(index: number, body: SafeRunBodyFields, notices: string[]): SafeRunStep {
  return {
    ...body,
    index,
    status: 'done',
    error: null,
    beforeTruncated: body.beforeTotal > (body.before?.length ?? 0),
    afterTruncated: body.afterTotal > body.after.length,
    notices,
  }
}

function emptyStep(index: number, statement: string): SafeRunStep {
  const { kind, sql } = parseDml(statement)
  return {
    ...emptyBody(sql),
    kind: kind === 'other' ? 'cte' : kind,
    index,
    status: 'notRun',
    error: null,
    beforeTruncated: false,
    afterTruncated: false,
    notices: [],
  }
}

function emptyBody(statement: string): SafeRunBodyFields {
  return {
    kind: 'cte',
    statement,
    affected: 0,
    affectedExact: true,
    estimateRows: null,
    mode: 'after-only',
    note: null,
    keyKind: 'none',
    keyColumns: [],
    beforeColumns: [],
    before: null,
    beforeCtids: null,
    beforeTotal: 0,
    afterColumns: [],
    after: [],
    afterCtids: null,
    afterTotal: 0,
    durationMs: 0,
  }
}

/**
 * The notices beyond the fifth are lost, as they have been taken already. A message of 301
 * characters becomes its first 300 and an ellipsis.
 */
function takeNotices({ connection }: StatementRun): string[] {
  return connection.notices
    .take()
    .slice(0, MAX_NOTICES_PER_STEP)
    .map(({ message }) =>
      message.length > MAX_NOTICE_CHARS ? `${message.slice(0, MAX_NOTICE_CHARS)}…` : message,
    )
}
