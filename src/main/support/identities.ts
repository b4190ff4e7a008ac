// Whose names and machines does Ketrel know of? They are what a support bundle hides on request.

import { hostNames } from '../../shared/connections/host-names'
import { allEngines, opensFile } from '../../shared/engines/engine-facts'
import { isRecord } from '../../shared/is-record'

export interface BundleIdentities {
  readonly hosts: readonly string[] // the longest first, so that a whole name goes before its beginning
  readonly users: readonly string[]
}

export const FILE_ENGINES: readonly unknown[] = allEngines.filter(opensFile)

const KEEP_HOSTS = ['', 'localhost', '127.0.0.1', '::1', '0.0.0.0', 'local']
const URL = /[a-z][a-z0-9+.-]{0,30}:\/\/[^\s"'<>]+/gi
const DEEPEST_SETTING = 4

export function isKeptHost(host: string): boolean {
  return KEEP_HOSTS.includes(host.toLowerCase())
}

export function collectIdentities(
  connections: readonly unknown[],
  settings: Readonly<Record<string, unknown>>,
  accountName: string,
): BundleIdentities {
  const hosts = new Set<string>()
  const users = new Set<string>()
  const addHosts = (value: unknown) => {
    if (typeof value !== 'string') return
    for (const host of hostNames(value)) if (!isKeptHost(host)) hosts.add(host)
  }
  const addUser = (value: unknown) => {
    if (typeof value === 'string' && value.trim() !== '') users.add(value.trim())
  }
  for (const text of textsIn(settings)) for (const url of text.match(URL) ?? []) addHosts(url)
  for (const connection of connections) {
    if (!isRecord(connection)) continue
    const { engine, host, user, opensearch, redis } = connection
    if (!FILE_ENGINES.includes(engine)) addHosts(host)
    addUser(user)
    if (isRecord(redis)) addUser(redis.sentinelUser)
    if (isRecord(opensearch) && Array.isArray(opensearch.nodes)) opensearch.nodes.forEach(addHosts)
  }
  const { connectionSsh } = settings
  for (const tunnel of isRecord(connectionSsh) ? Object.values(connectionSsh) : []) {
    if (!isRecord(tunnel)) continue
    addHosts(tunnel.host)
    addUser(tunnel.user)
  }
  addUser(accountName)
  const longestFirst = (names: Set<string>) =>
    [...names].toSorted((one, other) => other.length - one.length)
  return { hosts: longestFirst(hosts), users: longestFirst(users) }
}

function textsIn(value: unknown, depth = 0): string[] {
  if (typeof value === 'string') return [value]
  if (typeof value !== 'object' || value === null || depth > DEEPEST_SETTING) return []
  return Object.values(value).flatMap((member) => textsIn(member, depth + 1))
}
