// Deletes one document. The caller has asked the user.

import { isRecord } from '../../../shared/is-record'
import type { OsRawResponse } from '../../../shared/opensearch/records'
import { ipc } from '../../base/ipc'
import { assertSuccess, sendToCluster, wholeAnswer } from '../ask-cluster'
import {
  changeParameters,
  documentPath,
  type DocumentPlace,
  type SeenDocument,
} from './document-path'

/** Deletes a document as the user has seen it. One that is gone already counts as deleted. */
export async function deleteDocument(document: SeenDocument): Promise<void> {
  const path = `${documentPath(document)}?${changeParameters(document)}`
  const answer = await sendToCluster({ method: 'DELETE', path })
  // The cluster also calls it a conflict when the document is gone.
  if (answer.status !== 409) wasThere(answer)
  else if (await getDocument(document)) {
    throw new Error('The document has changed since it was read. Search again to see it.')
  }
}

/** Resolves to undefined when the document is gone. */
export async function getDocument(document: DocumentPlace): Promise<OsRawResponse | undefined> {
  const { routing } = document
  const query = routing === undefined ? '' : `?${new URLSearchParams({ routing })}`
  const answer = await ipc.os.request({ method: 'GET', path: documentPath(document) + query })
  const isFound = wasThere(answer) && !(isRecord(answer.body) && answer.body.found === false)
  return isFound ? answer : undefined
}

/**
 * Whether the cluster found the document. Failures other than a missing one are thrown as errors, since they do not
 * say whether it exists.
 */
function wasThere(answer: OsRawResponse): boolean {
  // A proxy that knows no such path answers with 404 as well, but not in JSON.
  if (answer.status === 404 && isRecord(answer.body)) return false
  assertSuccess(answer, wholeAnswer)
  return true
}
