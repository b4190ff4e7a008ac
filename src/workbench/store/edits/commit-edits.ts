// Saves the staged edits of a table tab in one transaction, or none of them. An edit leaves the store only
// when the server has confirmed it. After a commit whose end nobody saw, new rows are looked for before they
// are sent again.

import { dialectFor } from '../../../shared/engines/sql-dialect'
import {
  mayHaveCommitted,
  saysMaybeApplied,
  saysNothingSaved,
} from '../../../shared/errors/may-have-committed'
import { evaluateGate } from '../safe-mode/evaluate-gate'
import { errorText } from '../../../shared/errors/error-text'
import { reloadTableTab, runTableCountQuery, runTableDataQuery } from '../tables/load-table-tab'
import { noteChange } from '../tables/outdated-tables'
import { patchTabById } from '../tabs/patch-tab'
import type { WorkbenchTab } from '../tabs/workbench-tab'
import { sendForTab } from '../query/primary-requests'
import { armProdGate } from '../safe-mode/prod-gate-slice'
import type { Session, SessionGet, SessionSet } from '../session'
import { resultPatch } from '../query/tab-results'
import { ipc } from '../../base/ipc'
import { ownValue } from '../tables/own-value'
import { tablePkNames } from '../tables/table-key'
import { buildEditBatch, type EditBatch } from './build-edit-batch'
import type { StatementConflict } from './edit-conflicts'
import { editsOf, withTabEdits } from './edits-by-tab'
import { overlayRows, pendingInsertsFor, type OverlayRow } from './overlay-rows'
import { editKind, type PendingEdit } from './pending-edit'
import { closedReview } from './resolve-edit-conflict'
import { readCurrentRow, reviewConflicts } from './review-conflicts'
import { afterFailure, afterSave } from './settle-edits'
import { summarizeEdits } from './summarize-edits'

export const UNKNOWN_OUTCOME =
  'The connection dropped while the changes were being saved, so they may or may not have been saved. ' +
  'Check the table before you commit them again.'

type Edits = readonly PendingEdit[]

let isCommitting = false
let beforeCommit = async (): Promise<unknown> => undefined

/** Awaited before each commit, so that a crash during it is noticed later. Its failure holds nothing up. */
export function setBeforeCommitHook(hook: () => Promise<unknown>): void {
  beforeCommit = hook
}

export async function commitPendingEdits(
  set: SessionSet,
  get: SessionGet,
  {
    tabId = get().activeTabId,
    confirmed = false,
  }: { readonly tabId?: string; readonly confirmed?: boolean } = {},
): Promise<void> {
  const edits = editsOf(get().pendingEditsByTab, tabId)
  if (edits.length === 0 || isCommitting) return
  const refusal = refusalOf(get(), edits)
  if (refusal) throw tellFailure(set, tabId, refusal)

  const { activeConfig, serverVersion, schema } = get()
  const dialect = dialectFor(activeConfig?.engine)
  const batch = buildEditBatch(edits, { dialect, serverVersion, schema })
  const decision = evaluateGate(get, '', true)
  if (decision.kind === 'refuse') {
    tellFailure(set, tabId, decision.message)
    return
  }
  if (decision.kind === 'confirm' && !confirmed) {
    const sql = batch.updates.map((statement) => `${statement.sql};`).join('\n')
    const summary = summarizeEdits(edits)
    armProdGate(set, { sql, tabId, kind: 'commitEdits', reason: decision.reason, summary })
    return
  }

  isCommitting = true
  try {
    const conflicts = await findSavedInserts(get, edits, batch)
    if (conflicts.length === 0) return await send(set, get, tabId, edits, batch)
    void reloadTableTab(set, get, tabId) // the user is told to look there, and the rows are from before
    await reviewConflicts(set, get, tabId, batch, conflicts)
  } finally {
    isCommitting = false
  }
}

async function send(
  set: SessionSet,
  get: SessionGet,
  tabId: string,
  edits: readonly PendingEdit[],
  batch: EditBatch,
): Promise<void> {
  const { activeConfig, connectionGen, txnState } = get()
  const editIds = edits.map(({ id }) => id)
  set({ pendingEditsBusy: true, pendingEditsError: null, commitInFlightIds: editIds })
  const settle = (change: (present: Edits, sent: Edits) => Edits) =>
    set(({ pendingEditsByTab }) => {
      const present = editsOf(pendingEditsByTab, tabId)
      return { pendingEditsByTab: withTabEdits(pendingEditsByTab, tabId, change(present, edits)) }
    })
  try {
    await beforeCommit().catch(() => {})
    const request = { connectionGen, updates: [...batch.updates] }
    const answer = await sendForTab(get, tabId, () => ipc.query.commitEditBatch(request))
    if (get().activeConfig === activeConfig && get().connectionGen === connectionGen) {
      set({ txnState: answer.state })
    }
    if (answer.conflicts?.length) {
      settle(afterFailure)
      await reviewConflicts(set, get, tabId, batch, answer.conflicts)
      return
    }
    showSaved(set, get, tabId, edits)
    settle((present, sent) => afterSave(present, sent, (edit) => pkNamesOf(get(), edit)))
    set(closedReview)
    noteChange(set, get, (tab) => tab.id !== tabId && edits.some((edit) => isTableOf(tab, edit)))
    void runTableDataQuery(set, get, tabId)
    if (edits.some((edit) => editKind(edit) !== 'update')) void runTableCountQuery(set, get, tabId)
  } catch (error) {
    const message = errorText(error)
    // Within a transaction of the user nothing is saved before that transaction is.
    const isUnknown = txnState === 'none' && !saysNothingSaved(message) && mayHaveCommitted(message)
    // An earlier review would go on saying that nothing was saved.
    if (get().editConflicts?.tabId === tabId) set(closedReview)
    settle((present, sent) => afterFailure(present, sent, isUnknown))
    const isBack = get().activeConfig === activeConfig && get().connectionGen !== connectionGen
    if (isUnknown && isBack) void reloadTableTab(set, get, tabId)
    const failed = batch.editIds[failedStatementIndex(error) ?? -1]
    const explains = !isUnknown || saysMaybeApplied(message)
    throw tellFailure(set, tabId, explains ? message : UNKNOWN_OUTCOME, failed)
  } finally {
    set({ pendingEditsBusy: false, commitInFlightIds: [] })
  }
}

function isTableOf({ tableSchema, tableName }: WorkbenchTab, { schema, table }: PendingEdit) {
  return tableSchema === schema && tableName === table
}

/** Which statement of the batch a failure names, counted from 0. */
export function failedStatementIndex(error: unknown): number | undefined {
  const { failedIndex, editIndex, index, label } = (error ?? {}) as Record<string, unknown>
  const named = [failedIndex, editIndex, index].find(
    (value) => Number.isInteger(value) && Number(value) >= 0,
  )
  if (named !== undefined) return Number(named)
  const text = `${typeof label === 'string' ? label : ''} ${errorText(error)}`
  const place = /\b(?:edit|statement|change)\s+#?(\d+)\s+(?:of|\/)\s+\d+/i.exec(text)?.[1]
  return place === undefined ? undefined : Number(place) - 1
}

function refusalOf(
  { activeConfig, connectionGen }: Session,
  edits: readonly PendingEdit[],
): string | undefined {
  if (activeConfig?.readOnly) return 'read-only connection — discard the pending changes'
  const isStale = connectionGen <= 0 || edits.some((edit) => edit.connectionGen !== connectionGen)
  return isStale
    ? 'pending edits belong to a previous connection — discard them before committing'
    : undefined
}

function tellFailure(
  set: SessionSet,
  tabId: string,
  message: string,
  editIds: readonly string[] = [],
): Error {
  set({ pendingEditsError: { message, editIds, tabId } })
  return new Error(message)
}

/** New rows that an interrupted commit may have saved already. */
async function findSavedInserts(
  get: SessionGet,
  edits: readonly PendingEdit[],
  { editIds }: EditBatch,
): Promise<StatementConflict[]> {
  const doubtful = new Map(
    edits
      .filter((edit) => edit.maybeCommitted && editKind(edit) === 'insert')
      .map((edit) => [edit.id, edit]),
  )
  const conflicts: StatementConflict[] = []
  for (const [index, [id = '']] of editIds.entries()) {
    const edit = doubtful.get(id)
    const reason = edit && (await savedBefore(get, edit))
    if (reason) conflicts.push({ index, reason })
  }
  return conflicts
}

async function savedBefore(
  get: SessionGet,
  edit: PendingEdit,
): Promise<'maybe-saved' | 'duplicate' | undefined> {
  const { values = {}, schema, table } = edit
  const key = pkNamesOf(get(), edit).map((name) => [name, values[name] ?? null] as const)
  if (key.length === 0 || key.some(([, value]) => value === null)) return 'maybe-saved'
  try {
    const row = await readCurrentRow(get, { schema, table, pkValues: Object.fromEntries(key) })
    return row && 'duplicate'
  } catch {
    return 'maybe-saved'
  }
}

function pkNamesOf(session: Session, { schema, table }: PendingEdit): string[] {
  return tablePkNames(session.schema, schema, table)
}

/** Puts the saved values into the loaded rows, or the old ones would show until the page is read again. */
function showSaved(
  set: SessionSet,
  get: SessionGet,
  tabId: string,
  edits: readonly PendingEdit[],
): void {
  const { tabs, schema } = get()
  const tab = tabs.find(({ id }) => id === tabId)
  if (tab?.kind !== 'table' || !tab.queryResult) return
  const { columns, rows } = tab.queryResult
  const saved = new Map([[tabId, edits]])
  const pkNames = tablePkNames(schema, tab.tableSchema ?? '', tab.tableName ?? '')
  const overlaid = overlayRows(tabId, columns, rows, pkNames, saved)
  const isDeleted = ({ status }: OverlayRow) => status === 'deleted'
  const kept = overlaid.filter((row) => !isDeleted(row))
  const inserted = pendingInsertsFor(tabId, saved).map(({ values }) =>
    columns.map(({ name }) => ownValue(values, name) ?? null),
  )
  const shown = { ...tab.queryResult, rows: [...kept.map(({ row }) => row), ...inserted] }
  // The selection stays with its row, so that the next key does not change another one.
  const { selectedCell: cell } = tab
  const row = cell ? cell.row - overlaid.slice(0, cell.row).filter(isDeleted).length : -1
  patchTabById(set, tabId, {
    ...resultPatch([shown], 0),
    selectedCell: cell && shown.rows[row] ? { ...cell, row } : null,
    selectedRows: new Set(),
  })
}
