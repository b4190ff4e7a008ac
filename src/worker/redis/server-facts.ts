// Reads what a server says about itself. For an account that may not send INFO, only what every client
// learns from the server's greeting is known.

import type { Redis } from 'ioredis'
import { isLost, send } from './commands'
import { asText, pairsOf } from './replies'

export interface ServerInfo {
  readonly fields: Partial<Record<string, string>> // of all sections, whose names are unique
  readonly keyspace: readonly { db: number; keys: number; expires: number }[] | null // null: not to be had
}

export async function readInfo(client: Redis, section?: string): Promise<ServerInfo> {
  try {
    return parseInfo(asText(await send(client, ['INFO', ...(section ? [section] : [])])))
  } catch (error) {
    if (isLost(error)) throw error
    return { fields: await greet(client), keyspace: null }
  }
}

export function parseInfo(text: string): ServerInfo {
  const lines = text.split(/\r?\n/)
  const keyspace = lines.flatMap((line) => {
    const [, db, keys, expires] = /^db(\d+):keys=(\d+),expires=(\d+)/.exec(line) ?? []
    return db ? [{ db: Number(db), keys: Number(keys), expires: Number(expires) }] : []
  })
  const fields = lines.flatMap((line) => {
    const [, name, value] = /^([^#:][^:]*):(.*)$/.exec(line) ?? []
    return name !== undefined && value !== undefined ? [[name.trim(), value.trim()] as const] : []
  })
  return { fields: Object.fromEntries(fields), keyspace }
}

/** Servers before 6.0 have no greeting. */
async function greet(client: Redis): Promise<ServerInfo['fields']> {
  const greeting = await send(client, ['HELLO']).catch((error: unknown) => {
    if (isLost(error)) throw error
    return []
  })
  const facts = new Map(pairsOf(greeting).map(([name, value]) => [asText(name), asText(value)]))
  return {
    redis_version: facts.get('version'),
    redis_mode: facts.get('mode'),
    role: facts.get('role'),
  }
}
