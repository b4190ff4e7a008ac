// The saved connections as a support bundle shows them. Only the fields that are named here are copied, so that
// a secret which is added to connections one day stays out.

import { isRecord } from '../../shared/is-record'
import { redactSecrets } from '../../shared/redaction/redact-secrets'
import { FILE_ENGINES } from './identities'
import type { PrivacyFilter } from './privacy-filter'

export type SafeConnection = Record<string, unknown>

export function sanitizeConnections(records: readonly unknown[]): SafeConnection[] {
  return records.map((record) => {
    const known = isRecord(record) ? record : {}
    const { engine = 'postgres', port, database, ssl, tls, readOnly, bootstrapSql } = known
    const isFile = FILE_ENGINES.includes(engine)
    const text = (field: string) =>
      typeof known[field] === 'string' ? redactSecrets(known[field]) : undefined
    return withoutMissing({
      id: text('id'),
      name: text('name'),
      engine,
      host: isFile ? undefined : text('host'),
      port: !isFile && typeof port === 'number' ? port : undefined,
      database: isFile && typeof database === 'string' ? baseName(database) : text('database'),
      user: isFile ? undefined : text('user'),
      ssl: typeof ssl === 'boolean' ? ssl : undefined,
      tlsMode: isRecord(tls) && typeof tls.mode === 'string' ? tls.mode : undefined,
      readOnly: typeof readOnly === 'boolean' ? readOnly : undefined,
      group: text('group'),
      hasBootstrapSql:
        typeof bootstrapSql === 'string' && bootstrapSql.trim() !== '' ? true : undefined,
      opensearch: opensearchOf(known.opensearch),
    })
  })
}

export function hideInConnections(
  records: readonly SafeConnection[],
  filter: PrivacyFilter,
): SafeConnection[] {
  const hide = (record: SafeConnection, field: string, by: (text: string) => string) =>
    typeof record[field] === 'string' && { [field]: by(record[field]) }
  return records.map((record) => ({
    ...record,
    ...hide(record, 'host', filter.host),
    ...hide(record, 'user', filter.user),
    ...hide(record, 'name', filter.text),
    ...hide(record, 'database', filter.text),
  }))
}

function opensearchOf(options: unknown) {
  if (!isRecord(options) || Object.keys(options).length === 0) return undefined
  const { auth = 'basic', pathPrefix, nodes, awsRegion } = options
  const text = (value: unknown) => (typeof value === 'string' ? redactSecrets(value) : undefined)
  const extraNodes = Array.isArray(nodes)
    ? nodes.flatMap((node) =>
        typeof node === 'string' ? redactSecrets(urlWithoutUserinfo(node)) : [],
      )
    : undefined
  return withoutMissing({
    auth,
    pathPrefix: text(pathPrefix),
    extraNodes,
    awsRegion: text(awsRegion),
  })
}

function urlWithoutUserinfo(url: string): string {
  return url.replace(/:\/\/[^/?#@]*@/, '://')
}

function baseName(path: string): string {
  return path.split(/[\\/]/).findLast((part) => part !== '') ?? ''
}

function withoutMissing(record: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined))
}
