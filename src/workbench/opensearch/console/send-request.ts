// Sends the request of a console tab. Whatever the cluster answers is shown, refusals included.

import { isOsReadRequest } from '../../../shared/opensearch/read-policy'
import { ipc } from '../../base/ipc'
import { newOsId } from '../../store/opensearch/new-os-id'
import type { OsConsoleTabState } from '../../store/opensearch/os-tab-state'
import { confirmOsWrite, currentAccess } from '../../store/opensearch/os-write-access'
import { consoleTab, useOsStore } from '../../store/opensearch/use-os-store'
import { runFailure } from '../run-failure'
import { mayDestroy } from './may-destroy'

const ENDED = { running: false, requestId: null }

export async function sendRequest(tabId: string): Promise<void> {
  const { patchConsole, addHistory } = useOsStore.getState()
  const { method, path: typedPath, body: typedBody, timeoutMs, running } = consoleTab(tabId)
  const path = typedPath.trim()
  const body = typedBody.trim() === '' ? undefined : typedBody
  if (running || path === '') return
  const isWrite = writes({ method, path, body: typedBody })
  if (isWrite) {
    const { canWrite, reason } = currentAccess()
    if (!canWrite) return patchConsole(tabId, { error: reason, response: null })
    const confirmed = await confirmOsWrite({
      title: `${method} ${typedPath}?`,
      description: 'This request can change the cluster.',
      confirmLabel: 'Send request',
      destructive: mayDestroy(method, path, typedBody),
    })
    if (!confirmed || consoleTab(tabId).running) return
  }

  const requestId = newOsId('console')
  const isCurrent = () => consoleTab(tabId).requestId === requestId
  const ran = { kind: 'console', text: typedBody, method, path } as const
  patchConsole(tabId, { running: true, requestId, error: null })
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

export function cancelRequest(tabId: string): void {
  const { requestId } = consoleTab(tabId)
  if (requestId) ipc.os.cancel(requestId).catch(() => {}) // the request itself reports how it ended
}

export function writes({
  method,
  path,
  body,
}: Pick<OsConsoleTabState, 'method' | 'path' | 'body'>): boolean {
  return !isOsReadRequest(method, path.trim(), body.trim() === '' ? undefined : body)
}
