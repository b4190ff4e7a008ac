// Reads and writes one document as text, so that its numbers keep the digits that they were stored with.

import { isRecord } from '../../../shared/is-record'
import { prettyJson } from '../../../shared/json-text'
import type { OsRawResponse } from '../../../shared/opensearch/records'
import { ipc } from '../../base/ipc'
import { askCluster, reasonOrAnswer } from '../ask-cluster'
import { routingsOf, wasThere } from '../documents/delete-document'
import { documentPath } from '../documents/document-path'
import { jsonMembers } from '../documents/json-members'

export interface StoredDocument {
  readonly text: string
  readonly seqNo: number | null // with the term, the state that a change is based on
  readonly primaryTerm: number | null
  readonly routing: string | null // where it was stored, when not by its id
  readonly hasSource: boolean
}

export async function readDocument(index: string, id: string): Promise<StoredDocument> {
  const path = documentPath(index, id)
  const found = await readAt(path)
  if (found) return found
  // The cluster looks in the wrong place for a document that was stored with a routing of its own.
  const [routing, ...others] = await routingsOf(index, id)
  if (others.length > 0) {
    const count = others.length + 1
    throw new Error(`${count} documents have this id. Open one in the console, by its routing.`)
  }
  const routed =
    routing !== undefined && (await readAt(`${path}?routing=${encodeURIComponent(routing)}`))
  if (!routed) throw new Error('Document not found')
  return routed
}

/** Without an id, the cluster chooses one. */
export async function createDocument(index: string, id: string, text: string): Promise<void> {
  const isNamed = id !== ''
  const path = isNamed ? documentPath(index, id, '_create') : `/${encodeURIComponent(index)}/_doc`
  await write(isNamed ? 'PUT' : 'POST', path, text)
}

/** Fails when somebody else has changed the document since it was read. */
export async function replaceDocument(
  index: string,
  id: string,
  { seqNo, primaryTerm, routing }: StoredDocument,
  text: string,
): Promise<void> {
  const state = new URLSearchParams()
  if (seqNo !== null && primaryTerm !== null) {
    state.set('if_seq_no', String(seqNo))
    state.set('if_primary_term', String(primaryTerm))
  }
  if (routing !== null) state.set('routing', routing)
  await write('PUT', documentPath(index, id), text, state)
}

/** Undefined when nothing is there. */
async function readAt(path: string): Promise<StoredDocument | undefined> {
  const answer = await ipc.os.request({ method: 'GET', path })
  const body = isRecord(answer.body) ? answer.body : {}
  if (!wasThere(answer) || body.found === false) return undefined
  const { _seq_no: seqNo, _primary_term: primaryTerm, _routing: routing } = body
  return {
    text: `${sourceText(answer)}\n`,
    seqNo: typeof seqNo === 'number' ? seqNo : null,
    primaryTerm: typeof primaryTerm === 'number' ? primaryTerm : null,
    routing: typeof routing === 'string' ? routing : null,
    hasSource: Object.hasOwn(body, '_source'),
  }
}

function sourceText({ body, rawBody }: OsRawResponse): string {
  const asWritten = rawBody === undefined ? undefined : jsonMembers(rawBody).get('_source')
  if (asWritten !== undefined) return prettyJson(asWritten)!
  return JSON.stringify(isRecord(body) ? (body._source ?? {}) : {}, null, 2)
}

async function write(
  method: 'POST' | 'PUT',
  path: string,
  body: string,
  parameters = new URLSearchParams(),
): Promise<void> {
  const query = new URLSearchParams([['refresh', 'wait_for'], ...parameters])
  await askCluster({ method, path: `${path}?${query}`, body }, (refusal) =>
    refusal.status === 409 ? `${CONFLICT} ${reasonOrAnswer(refusal)}` : reasonOrAnswer(refusal),
  )
}

const CONFLICT = 'Conflict — the document changed since it was loaded, or the id exists.'
