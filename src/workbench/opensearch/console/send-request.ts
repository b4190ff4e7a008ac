// Sends the request of a console tab. Whatever the cluster answers is shown, refusals included.

import { isOsReadRequest } from '../../../shared/opensearch/read-policy'
import { ipc } from '../../base/ipc'
import { newOsId } from '../../store/opensearch/new-os-id'
import type { OsConsoleRequest } from '../../store/opensearch/os-tab-state'
import { confirmOsWrite, currentAccess } from '../../store/opensearch/os-write-access'
import { consoleTab, useOsStore } from '../../store/opensearch/use-os-store'
import { tellStillRunning } from '../../store/query/tell-still-running'
import { runFailure } from '../run-failure'
import { mayDestroy } from './may-destroy'

const ENDED = { running: false, requestId: null }

export async function sendRequest(tabId: string): Promise<void> {
  const { patchConsole, addHistory } = useOsStore.getState()
  const { method, path: typedPath, body: typedBody, timeoutMs } = consoleTab(tabId)
  const asked = { method, path: typedPath, body: typedBody }
  const path = typedPath.trim()
  const body = typedBody.trim() === '' ? undefined : typedBody
  if (path === '' || !mayReplace(tabId, asked)) return
  const isWrite = writes(asked)
  if (isWrite) {
    const { canWrite, reason } = currentAccess()
    if (!canWrite) return patchConsole(tabId, { error: reason, response: null })
    const confirmed = await confirmOsWrite({
      title: `${method} ${typedPath}?`,
      description: 'This request can change the cluster.',
      confirmLabel: 'Send request',
      destructive: mayDestroy(method, path, typedBody),
    })
    if (!confirmed || !mayReplace(tabId, asked)) return
  }
  cancelRequest(tabId)

  const requestId = newOsId('console')
  const isCurrent = () => consoleTab(tabId).requestId === requestId
  const ran = { kind: 'console', text: typedBody, method, path } as const
  patchConsole(tabId, { running: true, requestId, isWriting: isWrite, sent: asked, error: null })
  try {
    const response = await ipc.os.request({
      method,
      path,
      timeoutMs,
      requestId,
      asText: true,
      ...(body !== undefined && { body }),
    })
    if (!isCurrent()) return
    patchConsole(tabId, { ...ENDED, response })
    addHistory({ ...ran, ok: response.status < 400 })
  } catch (error) {
    if (!isCurrent()) return
    patchConsole(tabId, { ...ENDED, response: null, error: runFailure(error, { isWrite }) })
    addHistory({ ...ran, ok: false })
  }
}

/** Whether a request may take the place of the one under way. Says why a write is left alone. */
function mayReplace(tabId: string, asked: OsConsoleRequest): boolean {
  const { running, isWriting, sent } = consoleTab(tabId)
  if (!running || !sent) return true
  if (isWriting) tellStillRunning(requestLine(sent))
  return !isWriting && !isSameRequest(sent, asked)
}

export function requestLine({ method, path }: OsConsoleRequest): string {
  return `${method} ${path.trim()}`
}

export function isSameRequest(one: OsConsoleRequest, other: OsConsoleRequest): boolean {
  return requestLine(one) === requestLine(other) && one.body === other.body
}

export function cancelRequest(tabId: string): void {
  const { requestId } = consoleTab(tabId)
  if (requestId) ipc.os.cancel(requestId).catch(() => {}) // the request itself reports how it ended
}

export function writes({ method, path, body }: OsConsoleRequest): boolean {
  return !isOsReadRequest(method, path.trim(), body.trim() === '' ? undefined : body)
}
