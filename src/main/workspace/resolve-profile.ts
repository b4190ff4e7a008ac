// From a shared profile to a connection on this machine: what differs between people is taken from the
// environment, as in "${DB_HOST:-localhost}".

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { ENGINES, opensFile } from '../../shared/engines/engine-facts'
import { type WorkspaceProfile } from './connections-file'

export type Environment = Readonly<Record<string, string | undefined>>

export type ResolvedProfile = Omit<ConnectionConfig, 'id' | 'password'>

const VARIABLE = /\$\$|\$\{([A-Za-z_]\w*)(?::-([^}]{0,1000}))?\}/g

/** Throws an error for the user when a value is missing or makes no sense. */
export function resolveProfile(profile: WorkspaceProfile, env: Environment): ResolvedProfile {
  const { id, engine, ssl, tlsMode, readOnly, group } = profile
  const port = resolvePort(profile, env)
  const host = opensFile(engine) ? 'localhost' : interpolate(profile.host ?? '', env).trim()
  if (host === '') throw new Error(`Profile "${id}": host is empty`)
  const bootstrapSql = interpolate(profile.bootstrapSql ?? '', env)
  return {
    name: interpolate(profile.name, env) || id,
    engine,
    host,
    port,
    ssl,
    readOnly,
    database: interpolate(profile.database, env),
    user: interpolate(profile.user, env),
    ...(tlsMode && { tls: { mode: tlsMode } }),
    ...(group && { group }),
    ...(bootstrapSql && { bootstrapSql }),
  }
}

export function summarizeProfile(profile: ResolvedProfile): string {
  const { engine, host, port, database, user } = profile
  if (opensFile(engine)) return database
  const hasDatabase = (engine === 'postgres' || engine === 'mysql') && database !== ''
  return `${user && `${user}@`}${host}:${port}${hasDatabase ? `/${database}` : ''}`
}

function resolvePort({ id, engine, port = '' }: WorkspaceProfile, env: Environment): number {
  const text = interpolate(String(port), env)
  if (text.trim() === '') return ENGINES[engine].port
  const number = Number(text.trim())
  if (Number.isInteger(number) && number >= 1 && number <= 65_535) return number
  throw new Error(`Profile "${id}": port "${text}" is not a valid port`)
}

/** Values that are put in are not looked through again. */
function interpolate(text: string, env: Environment): string {
  return text.replace(VARIABLE, (found, name: string | undefined, fallback: string | undefined) => {
    if (name === undefined) return found === '$$' ? '$' : found
    const value = env[name]
    if (fallback !== undefined) return value || fallback
    if (value === undefined) throw new Error(`Environment variable ${name} is not set`)
    return value
  })
}

/** The names of the variables whose values `interpolate` puts into the text. */
export function usedVariables(text: string, env: Environment): string[] {
  return [...text.matchAll(VARIABLE)].flatMap(([, name]) => (name && env[name] ? [name] : []))
}
