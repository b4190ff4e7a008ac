// What the sidebar and the cluster's home show of a cluster: its name, its health and its indexes.

import { isRecord } from '../../shared/is-record'
import type { OsAlias, OsIndex, OsOverview } from '../../shared/opensearch/records'
import type { OpenSearchConnection } from './connection'
import { jsonAnswer, rowsAnswer } from './json-answer'
import { isForbidden, ResponseError } from './response-error'

/** Many logins may search some indexes, and read neither the cluster's health nor the list of all indexes. */
export async function readOverview(connection: OpenSearchConnection): Promise<OsOverview> {
  const { isServerless, version: versionAtConnect } = connection.open
  // A serverless cluster is not asked for these two paths. The empty reading then leads to the
  // defaults below: 'unknown' for name and health, and 0 nodes.
  const read = async (path: string) =>
    isServerless ? {} : await ifAllowed(connection.read(path).then(jsonAnswer))
  // A refusal of this path is not passed on. The version known since connecting takes its place.
  const { found: info = {} } = await read('/')
  const { found: health = {}, refusal: healthRefusal } = await read('/_cluster/health')
  // Sizes are asked in bytes, because numberOf would turn a text like '84kb' into 0. With
  // expand_wildcards=all, closed and hidden indexes are listed too.
  const listing = await ifAllowed(
    connection
      .read('/_cat/indices', {
        format: 'json',
        bytes: 'b',
        expand_wildcards: 'all',
        h: 'index,health,status,uuid,pri,rep,docs.count,docs.deleted,store.size',
      })
      .then(rowsAnswer),
  )
  const version = recordOf(info.version)
  // The names are looked up only if the listing was refused. A listing that is merely empty stays
  // empty, since ?? passes over nothing but null and undefined.
  return {
    clusterName: textOf(info.cluster_name) || 'unknown',
    distribution: textOf(version.distribution) || 'opensearch',
    version: textOf(version.number) || versionAtConnect,
    health: textOf(health.status) || 'unknown',
    nodes: numberOf(health.number_of_nodes),
    indices: (
      listing.found?.map(indexOf) ?? (await readIndexNames(connection)).map(nameOnly)
    ).filter(({ index }) => index !== ''),
    refusals: { health: healthRefusal, indices: listing.refusal },
  }
}

interface Reading<T> {
  readonly found?: T
  readonly refusal?: string // why the login may not read it
}

async function ifAllowed<T>(reading: Promise<T>): Promise<Reading<T>> {
  try {
    return { found: await reading }
  } catch (error) {
    // Only a refusal becomes part of the result. Any other failure, such as a login page in place
    // of the answer, ends the whole overview.
    if (isForbidden(error)) return { refusal: error.message }
    throw error
  }
}

/** Finds the names of the indexes that the login may use. Which of these requests it may send depends on its role. */
async function readIndexNames(connection: OpenSearchConnection): Promise<string[]> {
  const all = { expand_wildcards: 'all' }
  // Tried in this order until one gives names. The last two answers are keyed by index, so their
  // keys are the names.
  const ways: [path: string, query: Record<string, string>, namesIn: typeof resolvedNames][] = [
    ['/_resolve/index/*', all, resolvedNames],
    ['/_alias', all, Object.keys],
    ['/_mapping', { ...all, filter_path: '*.mappings.properties.*.type' }, Object.keys],
  ]
  for (const [path, query, namesIn] of ways) {
    // The second function hears only of a failed request. If jsonAnswer throws in the first, the
    // error goes on to the caller and no other way is tried.
    const names = await connection.read(path, query).then(
      (answer) => namesIn(jsonAnswer(answer)),
      (error: unknown) => {
        // Any error answer of the cluster counts here, not only a refusal, and leads on to the
        // next way.
        if (error instanceof ResponseError) return []
        throw error
      },
    )
    if (names.length > 0) return names
  }
  return []
}

function resolvedNames({ indices, data_streams: streams }: Record<string, unknown>): string[] {
  // An entry without a name gives an empty text, which readOverview filters out.
  return [indices, streams]
    .flatMap((list) => (Array.isArray(list) ? (list as unknown[]) : []))
    .map((entry) => textOf(recordOf(entry).name))
}

export async function readAliases(connection: OpenSearchConnection): Promise<OsAlias[]> {
  const h = 'alias,index,filter,is_write_index'
  const rows = await connection.read('/_cat/aliases', { format: 'json', h })
  return rowsAnswer(rows).map(({ alias, index, filter, is_write_index: isWriteIndex }) => ({
    alias: textOf(alias),
    index: textOf(index),
    filter: textOf(filter) === '-' ? null : textOf(filter) || null,
    isWriteIndex: isWriteIndex === 'true',
  }))
}

/** A closed index has no counts, and a listing writes all numbers as texts. */
function indexOf(row: Record<string, unknown>): OsIndex {
  return {
    index: textOf(row.index),
    health: textOf(row.health),
    status: textOf(row.status),
    uuid: textOf(row.uuid) || null,
    primaries: numberOf(row.pri),
    replicas: numberOf(row.rep),
    docsCount: numberOf(row['docs.count']),
    docsDeleted: numberOf(row['docs.deleted']),
    storeBytes: numberOf(row['store.size']),
  }
}

/**
 * The row has no other columns, so the texts are empty, the uuid is null and the counts are 0. The
 * flag tells these zeros from real ones.
 */
function nameOnly(index: string): OsIndex {
  return { ...indexOf({ index }), isNameOnly: true }
}

function recordOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {}
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

function numberOf(value: unknown): number {
  // '1200' gives 1200. Null, a missing column, a text that is no number and a negative number all
  // end as 0.
  const number = Math.round(Number(value ?? 0))
  return Number.isSafeInteger(number) && number > 0 ? number : 0
}
