import type { ConnectionForm } from './connection-form'

/** Whether the host field lists sentinels, which know where the Redis server is. */
export function namesSentinels({ engine, host }: Pick<ConnectionForm, 'engine' | 'host'>): boolean {
  return engine === 'redis' && /^\s*sentinel:\/\//i.test(host)
}
