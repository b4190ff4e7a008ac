// Reads and writes one document as text, so that its numbers keep the digits that they were stored with.

import { isRecord } from '../../../shared/is-record'
import { prettyJson } from '../../../shared/json-text'
import type { OsRawResponse } from '../../../shared/opensearch/records'
import { assertSuccess, reasonOrAnswer, refusalReason, sendToCluster } from '../ask-cluster'
import { getDocument } from '../documents/delete-document'
import {
  changeParameters,
  documentPath,
  type DocumentPlace,
  type SeenDocument,
} from '../documents/document-path'
import { jsonMembers } from '../documents/json-members'
import { readKeptSource, type KeptSource } from '../documents/kept-source'

interface FoundDocument extends SeenDocument {
  readonly text: string
}

export interface StoredDocument extends FoundDocument {
  readonly kept: KeptSource
}

export async function readDocument(place: DocumentPlace): Promise<StoredDocument> {
  const [kept, found] = await Promise.all([readKeptSource(place.index), findDocument(place)])
  return { ...found, kept }
}

async function findDocument({ index, id, routing }: DocumentPlace): Promise<FoundDocument> {
  const answer = await getDocument({ index, id, routing })
  if (!answer) throw new Error('Document not found')
  const { _seq_no: seqNo, _primary_term: primaryTerm } = isRecord(answer.body) ? answer.body : {}
  return {
    index,
    id,
    routing,
    text: `${sourceText(answer)}\n`,
    ...(typeof seqNo === 'number' && typeof primaryTerm === 'number' && { seqNo, primaryTerm }),
  }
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
  place: DocumentPlace,
  text: string,
  { isOwnId, earlier }: { isOwnId: boolean; earlier: EarlierTry | undefined },
): Promise<void> {
  const answer = await put(documentPath(place, '_create'), text, changeParameters(place))
  if (isOwnId && /document id is not supported/i.test(refusalReason(answer.body) ?? '')) {
    // Some collections of AWS's serverless service choose every id themselves.
    const path = `/${encodeURIComponent(place.index)}/_doc?refresh=true`
    return assertSaved(await sendToCluster({ method: 'POST', path, body: text }))
  }
  const isRepeat = answer.status === 409 && earlier?.id === place.id
  if (isRepeat && (await wasSaved(place, text, { isOwnId, earlier, isNew: true }))) return
  assertSaved(answer)
}

/**
 * Saves a changed document. Fails when somebody else has changed it since it was read. The index's own pipeline ran when
 * it was new; run again, it could give an old log entry today's date.
 */
export async function replaceDocument(
  found: SeenDocument,
  text: string,
  { earlier, isNew = false }: { earlier?: EarlierTry | undefined; isNew?: boolean } = {},
): Promise<void> {
  const parameters = changeParameters(found)
  if (!isNew) parameters.set('pipeline', '_none')
  const answer = await put(documentPath(found), text, parameters)
  const isRepeat = answer.status === 409 && earlier !== undefined
  if (isRepeat && (await wasSaved(found, text, { isOwnId: false, earlier, isNew }))) return
  assertSaved(answer)
}

/** Whether the conflict is with our own earlier try. What was typed since then is saved as well. */
async function wasSaved(
  place: DocumentPlace,
  text: string,
  { isOwnId, earlier, isNew }: { isOwnId: boolean; earlier: EarlierTry; isNew: boolean },
): Promise<boolean> {
  const found = await findDocument(place)
  if (!isOwnId && !isSameValue(found.text, earlier.text)) return false
  if (text !== earlier.text) await replaceDocument(found, text, { isNew })
  return true
}

function sourceText({ body, rawBody }: OsRawResponse): string {
  const asWritten = rawBody === undefined ? undefined : jsonMembers(rawBody).get('_source')
  if (asWritten !== undefined) return prettyJson(asWritten)!
  return JSON.stringify(isRecord(body) ? (body._source ?? {}) : {}, null, 2)
}

function put(path: string, body: string, parameters: URLSearchParams) {
  return sendToCluster({ method: 'PUT', path: `${path}?${parameters}`, body })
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
