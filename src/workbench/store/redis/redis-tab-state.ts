// The state of the Redis tabs besides their titles.

import type {
  RedisAnalyzeResult,
  RedisCommandResult,
  RedisPubsubMessage,
} from '../../../shared/redis/records'

/** A line of the command line with its outcome. While it has neither result, error nor notice, it is still running. */
export interface CliEntry {
  readonly id: string
  readonly prompt: string
  readonly command: string
  readonly result: RedisCommandResult | null
  readonly error: string | null
  readonly notice?: string // why it was not sent
  readonly durationMs: number | null
}

export interface CliTabState {
  readonly entries: readonly CliEntry[]
  readonly waiting: readonly CliEntry[] // typed while a command was running, and sent after it
  readonly db: number // in which the tab's commands run
  readonly busy: boolean
}

export interface AnalyzeTabState {
  readonly sampleCap: string // as typed
  readonly running: boolean
  readonly error: string | null
  readonly result: RedisAnalyzeResult | null
  readonly tookMs: number | null
  readonly db: number | null // in which the result was sampled
}

export const DEFAULT_ANALYZE: AnalyzeTabState = {
  sampleCap: '5000',
  running: false,
  error: null,
  result: null,
  tookMs: null,
  db: null,
}

export interface TailedMessage extends RedisPubsubMessage {
  readonly seq: number // from 1, within its tab
}

export interface PubsubTabState {
  readonly channel: string // or the pattern
  readonly pattern: boolean
  readonly messages: readonly TailedMessage[] // the newest first
  readonly seq: number // of the last message
  readonly dropped: number // messages that the tab lost
  readonly paused: boolean // messages that arrive are not recorded
  readonly status: 'subscribing' | 'live' | 'stopped' | 'error'
  readonly isCutOff: boolean // the connection was lost and is being opened again
  readonly error: string | null
}
