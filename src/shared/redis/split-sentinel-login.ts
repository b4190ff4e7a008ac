// The host field of a Redis connection may hold the login for its sentinels, as in
// "sentinel://user:password@host/master". Hosts are shown, logged and stored in the clear, so the login is
// taken out wherever a connection comes in.

import type { ConnectionConfig, RedisOptions } from '../connections/connection-config'

type SentinelLogin = Required<Pick<RedisOptions, 'sentinelUser' | 'sentinelPassword'>>

const LOGIN = /^(\s*sentinel:\/\/)([^@/]*)@/i

export function splitSentinelLogin(field: string): { host: string; login?: SentinelLogin } {
  const [, , text] = LOGIN.exec(field) ?? []
  if (text === undefined) return { host: field }
  const [, user = '', password = ''] = /^(?:([^:]*):)?(.*)$/s.exec(text) ?? []
  return {
    host: field.replace(LOGIN, '$1'),
    login: { sentinelUser: decoded(user), sentinelPassword: decoded(password) },
  }
}

/** The same connection, with the login of its host field among its secrets. */
export function withoutLoginInHost(config: ConnectionConfig): ConnectionConfig {
  if (config.engine !== 'redis') return config
  const { host, login } = splitSentinelLogin(config.host)
  return login ? { ...config, host, redis: { ...config.redis, ...login } } : config
}

/** A "%" that begins no valid escape is part of the password. */
function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
