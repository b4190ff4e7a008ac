// Runs the statement of an SQL tab through the cluster's SQL plugin, fetches further rows and asks for its plan.

import { firstSqlKeyword, isReadOnlyOsSql } from '../../../shared/opensearch/read-policy'
import { ipc } from '../../base/ipc'
import { newOsId } from '../../store/opensearch/new-os-id'
import { confirmOsWrite, currentAccess } from '../../store/opensearch/os-write-access'
import { sqlTab, useOsStore } from '../../store/opensearch/use-os-store'
import { tellStillRunning } from '../../store/query/tell-still-running'
import { useSession } from '../../store/use-session'
import { assertFromCluster } from '../ask-cluster'
import { errMessage } from '../err-message'
import { runFailure } from '../run-failure'

const MAX_SQL_ROWS = 10_000
const DESTRUCTIVE = ['DELETE', 'DROP', 'TRUNCATE']
const ENDED = { running: false, requestId: null }

export async function runOsSql(tabId: string): Promise<void> {
  const { patchSql, addHistory } = useOsStore.getState()
  const text = statementOf(tabId)
  if (text === '' || !mayReplace(tabId, text)) return
  const isWrite = !isReadOnlyOsSql(text)
  if (isWrite && (!(await mayWrite(tabId, text)) || !mayReplace(tabId, text))) return
  cancelOsSql(tabId)

  const requestId = newOsId('sql')
  const isCurrent = () => sqlTab(tabId).requestId === requestId
  const { fetchSize, timeoutMs } = sqlTab(tabId)
  patchSql(tabId, {
    running: true,
    requestId,
    isWriting: isWrite,
    ran: text,
    error: null,
    selected: null,
    explain: null,
  })
  try {
    const result = await ipc.os.sql(text, { fetchSize, timeoutMs, requestId })
    if (!isCurrent()) return
    patchSql(tabId, { ...ENDED, result, selected: null, mode: 'data' })
    addHistory({ kind: 'sql', text, ok: true })
  } catch (error) {
    if (!isCurrent()) return
    patchSql(tabId, { ...ENDED, result: null, error: runFailure(error, { isWrite }) })
    addHistory({ kind: 'sql', text, ok: false })
  }
}

/**
 * Adds the next page to the rows, unless another run has replaced them. A cursor is used only once at a time: the
 * server moves on with each use, and the rows of one page would be missed.
 */
export async function loadMoreRows(tabId: string): Promise<void> {
  const { patchSql } = useOsStore.getState()
  const { result: before, timeoutMs, loadingCursor } = sqlTab(tabId)
  const cursor = before?.cursor
  if (!cursor || cursor === loadingCursor) return
  patchSql(tabId, { loadingCursor: cursor })
  const isCurrent = () => sqlTab(tabId).result?.cursor === cursor
  try {
    const page = await ipc.os.sql('', { cursor, timeoutMs })
    const { result } = sqlTab(tabId)
    if (!result || !isCurrent()) return
    const rows = [...result.rows, ...page.rows].slice(0, MAX_SQL_ROWS)
    patchSql(tabId, {
      result: {
        ...result,
        rows,
        durationMs: result.durationMs + page.durationMs,
        cursor: rows.length >= MAX_SQL_ROWS ? null : page.cursor,
      },
    })
  } catch (error) {
    const { result } = sqlTab(tabId)
    // The server may have moved on, so the cursor is not used again.
    if (result && isCurrent()) {
      patchSql(tabId, { error: errMessage(error), result: { ...result, cursor: null } })
    }
  } finally {
    if (sqlTab(tabId).loadingCursor === cursor) patchSql(tabId, { loadingCursor: null })
  }
}

export async function explainOsSql(tabId: string): Promise<void> {
  const { patchSql } = useOsStore.getState()
  const query = statementOf(tabId)
  const { running, timeoutMs, ran } = sqlTab(tabId)
  if (query === '' || running) return
  const requestId = newOsId('sql')
  const isCurrent = () => sqlTab(tabId).requestId === requestId
  patchSql(tabId, {
    running: true,
    requestId,
    isWriting: false,
    ran: query,
    error: null,
    ...(query !== ran && { result: null }), // the rows of another statement
  })
  try {
    const answer = await ipc.os.request({
      method: 'POST',
      path: '/_plugins/_sql/_explain',
      body: JSON.stringify({ query }),
      timeoutMs,
      requestId,
    })
    if (!isCurrent()) return
    assertFromCluster(answer)
    const { status, body } = answer
    if (status < 400) patchSql(tabId, { ...ENDED, explain: body, mode: 'json' })
    else patchSql(tabId, { ...ENDED, error: JSON.stringify(body, null, 2) })
  } catch (error) {
    if (isCurrent()) patchSql(tabId, { ...ENDED, error: errMessage(error) })
  }
}

export function cancelOsSql(tabId: string): void {
  const { requestId } = sqlTab(tabId)
  if (requestId) ipc.os.cancel(requestId).catch(() => {}) // the run itself reports how it ended
}

/** Whether a statement may take the place of the one under way. Says why a write is left alone. */
function mayReplace(tabId: string, text: string): boolean {
  const { running, isWriting, ran } = sqlTab(tabId)
  if (!running) return true
  if (isWriting) tellStillRunning(`${firstSqlKeyword(ran ?? '')} …`)
  return !isWriting && ran !== text
}

async function mayWrite(tabId: string, text: string): Promise<boolean> {
  const { canWrite, reason } = currentAccess()
  if (!canWrite) {
    const error = `${reason} — only SELECT, SHOW, DESCRIBE and EXPLAIN can run.`
    useOsStore.getState().patchSql(tabId, { error })
    return false
  }
  return confirmOsWrite({
    title: 'Run a write statement?',
    description: 'This SQL statement is not a read and may change or delete data.',
    confirmLabel: 'Run statement',
    destructive: DESTRUCTIVE.includes(firstSqlKeyword(text)),
  })
}

function statementOf(tabId: string): string {
  return (
    useSession
      .getState()
      .tabs.find(({ id }) => id === tabId)
      ?.osSql?.trim() ?? ''
  )
}
