// A saved connection as the store writes it: what is public in the clear, the password encrypted,
// and the other secrets not at all (they are stored under names of their own).

import {
  ConnectionConfig,
  ConnectionEngine,
  ConnectionTls,
  ConnectTimeout,
  OpenSearchOptions,
  RedisOptions,
} from '../../shared/connections/connection-config'
import { withoutLoginInHost } from '../../shared/redis/split-sentinel-login'

/**
 * The columns as SQLite holds them: the two switches are 0 or 1, and the JSON columns are null
 * when there is nothing to keep.
 */
export interface ConnectionRow {
  readonly id: string
  readonly name: string
  readonly engine: string
  readonly host: string
  readonly port: number
  readonly database: string
  readonly user: string
  readonly ssl: number
  readonly read_only: number
  readonly password_ciphertext: Uint8Array
  readonly tls_json: string | null
  readonly extra_json: string | null
}

/**
 * The fields that publicOpenSearch leaves out. That function names what it keeps, so a new option
 * stays unsaved until it is added there.
 */
export const OS_SECRET_FIELDS = ['apiKey', 'awsSecretAccessKey', 'awsSessionToken'] as const

/**
 * The encrypted password comes from the caller, and config.password is not written here. The TLS
 * and extra options pass through the public filters below before they become JSON.
 */
export function toConnectionRow(config: ConnectionConfig, password: Uint8Array): ConnectionRow {
  const { id, name, engine, host, port, database, user } = config
  return {
    id,
    name,
    engine,
    host,
    port,
    database,
    user,
    ssl: Number(config.ssl),
    read_only: Number(config.readOnly),
    password_ciphertext: password,
    tls_json: config.tls ? JSON.stringify(publicTls(config.tls)) : null,
    extra_json: extrasToJson(config),
  }
}

/** Returns the stored connection with an empty password. */
export function fromConnectionRow(row: ConnectionRow): ConnectionConfig {
  const { id, name, host, port, database, user } = row
  // TLS settings that are unreadable or do not fit the schema give undefined, and the connection
  // loads without them.
  const tls = ConnectionTls.safeParse(parsedJson(row.tls_json)).data
  // A stored host may still contain a login for the sentinels, which must not be shown as part of
  // the host. An engine the schema does not know is read as postgres, so that the row can still be
  // opened.
  return withoutLoginInHost({
    id,
    name,
    host,
    port,
    database,
    user,
    engine: ConnectionEngine.catch('postgres').parse(row.engine),
    password: '',
    ssl: row.ssl !== 0,
    readOnly: row.read_only !== 0,
    ...(tls && { tls }),
    ...extrasFromJson(row.extra_json),
  })
}

/** The chosen files, without the keys and certificates that were read from them. */
export function publicTls(tls: ConnectionTls): ConnectionTls {
  // Names what is kept, so a field added to the type later is not written in the clear by
  // accident.
  const { mode, caFile, certFile, keyFile, servername } = tls
  return withoutAbsent({ mode, caFile, certFile, keyFile, servername })
}

/**
 * An empty user counts as none, and then no object is stored. The sentinel password is left
 * behind.
 */
export function publicRedis({ sentinelUser }: RedisOptions): RedisOptions | undefined {
  return sentinelUser ? { sentinelUser } : undefined
}

/** Returns the options that are no secrets, or undefined when all have their usual values. */
export function publicOpenSearch(options: OpenSearchOptions): OpenSearchOptions | undefined {
  // Nodes typed as ' node2 ' and '' become the single entry 'node2'.
  const nodes = (options.nodes ?? []).map((node) => node.trim()).filter(Boolean)
  // The usual values 'basic' and 'es' are turned into undefined and dropped, like texts of nothing
  // but spaces.
  const shown = withoutAbsent<OpenSearchOptions>({
    auth: options.auth === 'basic' ? undefined : options.auth,
    awsRegion: options.awsRegion?.trim() || undefined,
    awsService: options.awsService === 'es' ? undefined : options.awsService,
    awsAccessKeyId: options.awsAccessKeyId?.trim() || undefined,
    pathPrefix: options.pathPrefix?.trim() || undefined,
    nodes: nodes.length > 0 ? nodes : undefined,
  })
  return Object.keys(shown).length > 0 ? shown : undefined
}

function extrasToJson(config: ConnectionConfig) {
  const { engine, group, bootstrapSql, connectTimeoutSeconds, opensearch, redis } = config
  // Options of another engine are dropped, so a connection switched from OpenSearch to MySQL loses
  // its OpenSearch options on saving. The group is trimmed, while the SQL is kept as typed unless
  // it is blank.
  const extras = withoutAbsent({
    connectTimeoutSeconds,
    group: group?.trim() || undefined,
    bootstrapSql: bootstrapSql?.trim() ? bootstrapSql : undefined,
    opensearch: engine === 'opensearch' && opensearch ? publicOpenSearch(opensearch) : undefined,
    redis: engine === 'redis' && redis ? publicRedis(redis) : undefined,
  })
  // Stores null rather than an empty object.
  return Object.keys(extras).length > 0 ? JSON.stringify(extras) : null
}

function extrasFromJson(json: string | null) {
  // Object turns undefined and null into an empty object and wraps a plain number or text, so the
  // destructuring below cannot throw.
  const extras = Object(parsedJson(json)) as Record<string, unknown>
  const { group, bootstrapSql, connectTimeoutSeconds, opensearch, redis } = extras
  // Each field is checked for itself, so a bad one is dropped without taking the others along.
  return withoutAbsent({
    connectTimeoutSeconds: ConnectTimeout.safeParse(connectTimeoutSeconds).data,
    group: typeof group === 'string' && group ? group : undefined,
    bootstrapSql: typeof bootstrapSql === 'string' && bootstrapSql ? bootstrapSql : undefined,
    opensearch: OpenSearchOptions.safeParse(opensearch).data,
    redis: RedisOptions.safeParse(redis).data,
  })
}

function parsedJson(json: string | null): unknown {
  try {
    // A null column and broken JSON both end as undefined, and the callers treat them alike.
    return json === null ? undefined : JSON.parse(json)
  } catch {
    return undefined
  }
}

/**
 * Absent fields must not remain as keys with the value undefined, or spreading them would add such
 * keys to the connection. Null, false and empty texts stay.
 */
function withoutAbsent<Fields extends object>(fields: Fields): Fields {
  return Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== undefined),
  ) as Fields
}
