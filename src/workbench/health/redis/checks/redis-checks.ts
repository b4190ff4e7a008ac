// What the Redis health screen asks by itself: a few cheap commands, one after the other to spare the server.

import { errorText } from '../../../../shared/errors/error-text'
import { ipc } from '../../../base/ipc'
import { numberOf } from '../../result/cell-values'
import { guardedCheck } from '../../result/guarded-check'
import type { HealthCheckResult } from '../../result/health-result'
import { clientList, clientsResult, type RedisClient } from './clients'
import { latencyEvents, latencyResult } from './latency'
import { infoFields, memoryResult } from './memory'
import { slowLogResult } from './slow-log'

export interface RedisChecks {
  readonly memory: HealthCheckResult
  readonly latency: HealthCheckResult
  readonly doctor: string | null // the server's own report on its latency
  readonly slowLog: HealthCheckResult
  readonly clients: HealthCheckResult
  readonly clientRows: readonly RedisClient[]
}

const SLOW_LOG_ENTRIES = 128

export async function* redisChecks(db: number): AsyncGenerator<Partial<RedisChecks>> {
  const ask = async (...parts: string[]) => (await ipc.redis.command(parts, { db })).reply
  const readSetting = async (name: string): Promise<Setting> => {
    try {
      const reply = await ask('CONFIG', 'GET', name)
      return { value: Array.isArray(reply) ? numberOf(reply[1]) : 0 }
    } catch (error) {
      return { value: 0, refusal: errorText(error) }
    }
  }

  // Asks for all of INFO: evicted keys are not in the section on memory, and old servers take only one name.
  yield { memory: await guardedCheck(async () => memoryResult(infoFields(await ask('INFO')))) }

  const threshold = await readSetting('latency-monitor-threshold')
  const latency = await guardedCheck(async () => {
    const events = latencyEvents(await ask('LATENCY', 'LATEST'))
    if (events.length === 0 && threshold.refusal !== undefined) {
      throw new Error(
        `No spikes are recorded, but the server does not say whether its latency monitor is on. ${threshold.refusal}`,
      )
    }
    return latencyResult(events, threshold.value > 0)
  })
  yield { latency }
  const doctor = await ask('LATENCY', 'DOCTOR').catch(() => null)
  yield { doctor: typeof doctor === 'string' ? doctor : null }

  yield {
    slowLog: await guardedCheck(async () =>
      slowLogResult(await ipc.redis.slowlog(SLOW_LOG_ENTRIES)),
    ),
  }

  const slots = await readSetting('maxclients')
  let clientRows: readonly RedisClient[] = []
  const clients = await guardedCheck(async () => {
    clientRows = clientList(await ask('CLIENT', 'LIST'))
    if (clientRows.length === 0) throw new Error('The server does not say who is connected.')
    const result = clientsResult(clientRows, slots.value)
    if (slots.refusal === undefined) return result
    return { ...result, note: `How many clients the server accepts is not known. ${slots.refusal}` }
  })
  yield { clients, clientRows }
}

interface Setting {
  readonly value: number // 0 when the server has no such setting, or does not tell
  readonly refusal?: string
}
