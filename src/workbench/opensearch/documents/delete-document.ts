// Deletes one document. The caller has asked the user.

import { isRecord } from '../../../shared/is-record'
import type { OsRawResponse } from '../../../shared/opensearch/records'
import { ipc } from '../../base/ipc'
import { useSession } from '../../store/use-session'
import { assertSuccess, wholeAnswer } from '../ask-cluster'
import { documentPath } from './document-path'

/**
 * Deletes a document. One that is gone already counts as deleted. The index is refreshed at once: to wait for its own
 * refresh may take for ever.
 */
export async function deleteDocument(index: string, id: string): Promise<void> {
  const { activeConfig } = useSession.getState()
  const path = `${documentPath(index, id)}?refresh=true`
  if (wasThere(await ipc.os.request({ method: 'DELETE', path }))) return

  // The cluster also finds nothing when the document was stored with a routing of its own.
  const [routing, ...others] = await routingsOf(index, id)
  if (routing === undefined) return
  if (others.length > 0) {
    const count = others.length + 1
    throw new Error(`${count} documents have this id. Delete one in the console, by its routing.`)
  }
  if (useSession.getState().activeConfig !== activeConfig) {
    throw new Error('The connection changed before the document was found.')
  }
  const routed = `${path}&routing=${encodeURIComponent(routing)}`
  wasThere(await ipc.os.request({ method: 'DELETE', path: routed }))
}

export async function routingsOf(index: string, id: string): Promise<string[]> {
  const body = JSON.stringify({ query: { ids: { values: [id] } }, _source: false })
  const path = `/${encodeURIComponent(index)}/_search`
  const answer = await ipc.os.request({ method: 'POST', path, body })
  if (!wasThere(answer)) return []
  const { hits: found } = isRecord(answer.body) ? answer.body : {}
  const hits = isRecord(found) && Array.isArray(found.hits) ? found.hits.filter(isRecord) : []
  return hits.flatMap(({ _routing: routing }) => (typeof routing === 'string' ? [routing] : []))
}

/**
 * Whether the cluster found the document. Some indexes refuse to look for one without its routing. Other failures are
 * thrown as errors, since they do not say whether it exists.
 */
export function wasThere(answer: OsRawResponse): boolean {
  const error = isRecord(answer.body) ? answer.body.error : undefined
  const wantsRouting = isRecord(error) && error.type === 'routing_missing_exception'
  // A proxy that knows no such path answers with 404 as well, but not in JSON.
  if (wantsRouting || (answer.status === 404 && isRecord(answer.body))) return false
  assertSuccess(answer, wholeAnswer)
  return true
}
