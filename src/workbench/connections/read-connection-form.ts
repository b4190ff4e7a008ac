// Turns the connection form into the connection, tunnel and settings that are tested and saved. The form has
// been checked by then.

import type {
  ConnectionConfig,
  ConnectionTls,
  OpenSearchOptions,
  RedisOptions,
} from '../../shared/connections/connection-config'
import type { ConnectionSshConfig } from '../../shared/connections/connection-ssh-config'
import { isHost } from '../../shared/connections/is-host'
import { baseName } from '../../shared/data-files/data-file-kind'
import { ENGINES, opensFile } from '../../shared/engines/engine-facts'
import { splitSentinelLogin, withoutLoginInHost } from '../../shared/redis/split-sentinel-login'
import type { SettingsPatch } from '../../shared/settings/settings-patch'
import type { SshSecretField } from '../../shared/settings/settings-secrets'
import { normaliseGroup } from './connection-groups'
import {
  IN_MEMORY,
  type ConnectionForm,
  type ConnectionSettings,
  type SearchForm,
  type SentinelForm,
  type TlsForm,
} from './connection-form'
import { parseSshAddress } from './ssh-address'
import { hasTunnel } from './has-tunnel'
import { namesSentinels } from './names-sentinels'

/** `others` are the saved connections, from which one without a typed name has to be told apart. */
export function connectionFromForm(
  form: ConnectionForm,
  others: readonly ConnectionConfig[] = [],
): ConnectionConfig {
  const { id, engine, group, readOnly, startupSql, connectTimeoutSeconds } = form
  const common = {
    id,
    engine,
    readOnly,
    name: form.name.trim() || suggestedConnectionName(form, others),
    group: normaliseGroup(group) ?? undefined,
  }
  if (opensFile(engine)) {
    const database = form.file || (engine === 'duckdb' ? IN_MEMORY : '')
    const nowhere = {
      host: 'local',
      port: ENGINES[engine].port,
      user: '',
      password: '',
      ssl: false,
    }
    return { ...common, ...nowhere, database }
  }
  const ssl = form.tls.mode !== 'disable'
  return withoutLoginInHost({
    ...common,
    host: form.host.trim(),
    port: Number(form.port),
    database: engine === 'opensearch' ? '' : form.database.trim(),
    user: form.user.trim(),
    password: form.password,
    ssl,
    ...(ssl && { tls: tlsFromForm(form.tls) }),
    ...(engine === 'postgres' && startupSql.trim() && { bootstrapSql: startupSql }),
    ...((engine === 'postgres' || engine === 'mysql') &&
      connectTimeoutSeconds !== undefined && { connectTimeoutSeconds }),
    ...(engine === 'opensearch' && { opensearch: searchFromForm(form.search) }),
    ...(namesSentinels(form) && { redis: sentinelsFromForm(form.sentinel) }),
  })
}

/** Null for a connection without a tunnel. Empty secrets stand for the stored ones. */
export function tunnelFromForm(form: ConnectionForm): ConnectionSshConfig | null {
  const address = parseSshAddress(form.ssh.address)
  if (!hasTunnel(form) || !address) return null
  const { login, password, keyFile, keyText, passphrase } = form.ssh
  const usesKey = login === 'keyFile' || login === 'keyText'
  return {
    ...address,
    useAgent: login === 'agent',
    password: login === 'password' ? password : '',
    privateKeyPath: login === 'keyFile' ? keyFile.trim() : '',
    privateKey: login === 'keyText' ? keyText : '',
    passphrase: usesKey ? passphrase : '',
  }
}

/** Only what differs from the settings, since each map is written as a whole. */
export function settingsFromForm(
  form: ConnectionForm,
  settings: ConnectionSettings,
  tunnelChanged: boolean,
): SettingsPatch {
  const { id } = form
  const patch: SettingsPatch = {}
  const { connectionTags, connectionSafeMode, connectionAlwaysSafeRun, connectionSsh } = settings
  if (form.tag !== (connectionTags[id] ?? null)) {
    patch.connectionTags = withEntry(connectionTags, id, form.tag)
  }
  if (form.safeMode !== (connectionSafeMode[id] ?? null)) {
    patch.connectionSafeMode = withEntry(connectionSafeMode, id, form.safeMode)
  }
  if (form.alwaysSafeRun !== (connectionAlwaysSafeRun[id] ?? null)) {
    patch.connectionAlwaysSafeRun = withEntry(connectionAlwaysSafeRun, id, form.alwaysSafeRun)
  }
  // An engine that takes no tunnel must not keep the one of the engine before.
  if (!tunnelChanged && hasTunnel(form) === id in connectionSsh) return patch
  patch.connectionSsh = withEntry(connectionSsh, id, tunnelFromForm(form))
  patch.clearSshSecrets = { [id]: unusedSecrets(form) }
  return patch
}

/**
 * Where another connection has the name already, user and port follow as far as they differ: "shop on db1
 * (app, port 5433)". Else a question about one server would read like one about the other. Behind tunnels, the
 * same address may well lead to two servers: "shop on localhost (via bastion)".
 */
export function suggestedConnectionName(
  form: ConnectionForm,
  others: readonly ConnectionConfig[],
): string {
  const name = plainName(form)
  if (opensFile(form.engine)) return name
  const alike = others.filter((other) => other.id !== form.id && other.name === name)
  const [user, port] = [form.user.trim(), form.port.trim()]
  const differences = [
    ...(user && alike.some((other) => other.user !== user) ? [user] : []),
    ...(port && alike.some((other) => String(other.port) !== port) ? [`port ${port}`] : []),
  ]
  const tunnel = hasTunnel(form) ? parseSshAddress(form.ssh.address) : undefined
  if (tunnel && alike.length > 0 && differences.length === 0) differences.push(`via ${tunnel.host}`)
  return differences.length > 0 ? `${name} (${differences.join(', ')})` : name
}

function plainName({ engine, file, host, database }: ConnectionForm): string {
  if (engine === 'sqlite') return baseName(file) || 'SQLite database'
  if (engine === 'duckdb') return baseName(file) || 'DuckDB in memory'
  const place = splitSentinelLogin(host.trim()).host
  const server = place && isHost(place) ? place : ENGINES[engine].label
  const names = engine === 'opensearch' || engine === 'redis' ? '' : database.trim()
  return names ? `${names} on ${server}` : `${ENGINES[engine].label} on ${server}`
}

function tlsFromForm({ mode, ...texts }: TlsForm): ConnectionTls {
  const filled = Object.entries(texts).flatMap(([field, text]) => {
    const value = text.trim()
    return value ? [[field, value]] : []
  })
  return { mode, ...Object.fromEntries(filled) }
}

function sentinelsFromForm({ user, password }: SentinelForm): RedisOptions {
  return {
    ...(user.trim() && { sentinelUser: user.trim() }),
    ...(password && { sentinelPassword: password }),
  }
}

function searchFromForm({ nodes, ...options }: SearchForm): OpenSearchOptions {
  return { ...options, nodes: nodes.split(/[\s,]+/).filter(Boolean) }
}

// Returns the stored secrets to delete: after a change of the login, the old secret must not stay behind
// unseen.
function unusedSecrets(form: ConnectionForm): SshSecretField[] {
  const { ssh } = form
  const used: Record<typeof ssh.login, SshSecretField[]> = {
    agent: [],
    password: ['password'],
    keyFile: ['passphrase'],
    keyText: ['privateKey', 'passphrase'],
  }
  const all: SshSecretField[] = ['password', 'privateKey', 'passphrase']
  return all.filter((field) => !hasTunnel(form) || !used[ssh.login].includes(field))
}

function withEntry<Value>(
  map: Readonly<Record<string, Value>>,
  id: string,
  value: Value | null,
): Record<string, Value> {
  const { [id]: _, ...others } = map
  return value === null ? others : { ...others, [id]: value }
}
