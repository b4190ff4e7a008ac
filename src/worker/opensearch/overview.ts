// What the sidebar and the cluster's home show of a cluster: its name, its health and its indexes.

import { isRecord } from '../../shared/is-record'
import type { OsAlias, OsIndex, OsOverview } from '../../shared/opensearch/records'
import type { OpenSearchConnection } from './connection'
import { jsonAnswer, rowsAnswer } from './json-answer'

export async function readOverview(connection: OpenSearchConnection): Promise<OsOverview> {
  const { isServerless, version: versionAtConnect } = connection.open
  const info = isServerless ? {} : jsonAnswer(await connection.read('/'))
  const health = isServerless ? {} : jsonAnswer(await connection.read('/_cluster/health'))
  const indices = await connection.read('/_cat/indices', {
    format: 'json',
    bytes: 'b',
    expand_wildcards: 'all',
    h: 'index,health,status,uuid,pri,rep,docs.count,docs.deleted,store.size',
  })
  const version = recordOf(info.version)
  return {
    clusterName: textOf(info.cluster_name) || 'unknown',
    distribution: textOf(version.distribution) || 'opensearch',
    version: textOf(version.number) || versionAtConnect,
    health: textOf(health.status) || 'unknown',
    nodes: numberOf(health.number_of_nodes),
    indices: rowsAnswer(indices)
      .map(indexOf)
      .filter(({ index }) => index !== ''),
  }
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

function recordOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {}
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

function numberOf(value: unknown): number {
  const number = Math.round(Number(value ?? 0))
  return Number.isSafeInteger(number) && number > 0 ? number : 0
}
