// Reads and writes one document as text, so that its numbers keep the digits that they were stored with.

import { isRecord } from '../../../shared/is-record'
import { prettyJson } from '../../../shared/json-text'
import type { OsRawResponse } from '../../../shared/opensearch/records'
import { ipc } from '../../base/ipc'
import { assertSuccess, reasonOrAnswer, refusalReason } from '../ask-cluster'
import { routingsOf, wasThere } from '../documents/delete-document'
import { documentPath } from '../documents/document-path'
import { jsonMembers } from '../documents/json-members'
import { readKeptSource, type KeptSource } from '../documents/kept-source'

export interface StoredDocument {
  readonly text: string
  readonly seqNo: number | null // with the term, the state that a change is based on
  readonly primaryTerm: number | null
  readonly routing: string | null // where it was stored, when not by its id
  readonly kept: KeptSource
}

type FoundDocument = Omit<StoredDocument, 'kept'>

export async function readDocument(index: string, id: string): Promise<StoredDocument> {
  const [kept, found] = await Promise.all([readKeptSource(index), findDocument(index, id)])
  return { ...found, kept }
}

async function findDocument(index: string, id: string): Promise<FoundDocument> {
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

/** A try to save that failed. The cluster may have carried it out all the same, and its answer got lost. */
export interface EarlierTry {
  readonly id: string
  readonly text: string
}

/**
 * Stores a new document. Its id is one that the user typed, or one of our own that no other document has: the
 * document is stored once, however often it is sent.
 */
export async function createDocument(
  index: string,
  id: string,
  text: string,
  { isOwnId, earlier }: { isOwnId: boolean; earlier: EarlierTry | undefined },
): Promise<void> {
  const answer = await put(documentPath(index, id, '_create'), text)
  if (isOwnId && /document id is not supported/i.test(refusalReason(answer.body) ?? '')) {
    // Some collections of AWS's serverless service choose every id themselves.
    const path = `/${encodeURIComponent(index)}/_doc?refresh=true`
    return assertSaved(await ipc.os.request({ method: 'POST', path, body: text }))
  }
  const isRepeat = answer.status === 409 && earlier?.id === id
  if (isRepeat && (await wasSaved(index, id, text, { isOwnId, earlier }))) return
  assertSaved(answer)
}

/** Saves a changed document. Fails when somebody else has changed it since it was read. */
export async function replaceDocument(
  index: string,
  id: string,
  { seqNo, primaryTerm, routing }: FoundDocument,
  text: string,
  earlier?: EarlierTry,
): Promise<void> {
  const state = new URLSearchParams()
  if (seqNo !== null && primaryTerm !== null) {
    state.set('if_seq_no', String(seqNo))
    state.set('if_primary_term', String(primaryTerm))
  }
  if (routing !== null) state.set('routing', routing)
  const answer = await put(documentPath(index, id), text, state)
  const isRepeat = answer.status === 409 && earlier !== undefined
  if (isRepeat && (await wasSaved(index, id, text, { isOwnId: false, earlier }))) return
  assertSaved(answer)
}

/** Whether the conflict is with our own earlier try. What was typed since then is saved as well. */
async function wasSaved(
  index: string,
  id: string,
  text: string,
  { isOwnId, earlier }: { isOwnId: boolean; earlier: EarlierTry },
): Promise<boolean> {
  const found = await findDocument(index, id)
  if (!isOwnId && !isSameValue(found.text, earlier.text)) return false
  if (text !== earlier.text) await replaceDocument(index, id, found, text)
  return true
}

/** Reads a document; undefined when nothing is there. */
async function readAt(path: string): Promise<FoundDocument | undefined> {
  const answer = await ipc.os.request({ method: 'GET', path })
  const body = isRecord(answer.body) ? answer.body : {}
  if (!wasThere(answer) || body.found === false) return undefined
  const { _seq_no: seqNo, _primary_term: primaryTerm, _routing: routing } = body
  return {
    text: `${sourceText(answer)}\n`,
    seqNo: typeof seqNo === 'number' ? seqNo : null,
    primaryTerm: typeof primaryTerm === 'number' ? primaryTerm : null,
    routing: typeof routing === 'string' ? routing : null,
  }
}

function sourceText({ body, rawBody }: OsRawResponse): string {
  const asWritten = rawBody === undefined ? undefined : jsonMembers(rawBody).get('_source')
  if (asWritten !== undefined) return prettyJson(asWritten)!
  return JSON.stringify(isRecord(body) ? (body._source ?? {}) : {}, null, 2)
}

/** Sends a document. The index is refreshed at once: to wait for its own refresh may take for ever. */
function put(path: string, body: string, parameters = new URLSearchParams()) {
  const query = new URLSearchParams([['refresh', 'true'], ...parameters])
  return ipc.os.request({ method: 'PUT', path: `${path}?${query}`, body })
}

function assertSaved(answer: OsRawResponse): void {
  assertSuccess(answer, (refusal) =>
    refusal.status === 409 ? `${CONFLICT} ${reasonOrAnswer(refusal)}` : reasonOrAnswer(refusal),
  )
}

const CONFLICT = 'Conflict — the document changed since it was loaded, or the id exists.'

function isSameValue(one: string, other: string): boolean {
  return JSON.stringify(JSON.parse(one)) === JSON.stringify(JSON.parse(other))
}
