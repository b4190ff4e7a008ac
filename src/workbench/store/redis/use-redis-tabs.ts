// The state of the Redis tabs, which outlives a look at another tab or connection: the command line's output, the
// memory analyzer's result, and the messages of subscriptions.
//
// Messages come by the thousand. They are gathered for a moment and then given to all tabs in one change, so that
// the window is drawn a few times a second, however fast a channel is.

import { create } from 'zustand'
import type { RedisPubsubMessage } from '../../../shared/redis/records'
import { errorText } from '../../../shared/errors/error-text'
import { ipc } from '../../base/ipc'
import { droppedFromNotice, pushCapped, TAIL_SYSTEM_CHANNEL } from '../notify/live-tail'
import { useSession } from '../use-session'
import { HISTORY_MAX, readHistory, writeHistory } from '../stored/cli-history'
import {
  DEFAULT_ANALYZE,
  type AnalyzeTabState,
  type CliTabState,
  type PubsubTabState,
} from './redis-tab-state'

export const PUBSUB_MAX_MESSAGES = 2_000
const GATHER_MS = 100

type ByTab<State> = ReadonlyMap<string, State>

export interface RedisTabs {
  cli: ByTab<CliTabState>
  history: readonly string[] // the oldest first; of all command lines, and kept across restarts
  analyze: ByTab<AnalyzeTabState>
  pubsub: ByTab<PubsubTabState>

  updateCli(tabId: string, change: (state: CliTabState) => Partial<CliTabState>): void
  pushHistory(line: string): void
  updateAnalyze(tabId: string, change: Partial<AnalyzeTabState>): void
  /** Resolves when the server has answered; a failure is shown in the tab. */
  pubsubStart(tabId: string, channel: string, isPattern: boolean): Promise<void>
  pubsubStop(tabId: string): void
  pubsubPatch(tabId: string, change: Partial<PubsubTabState>): void
}

const isOn = ({ status }: PubsubTabState) => status === 'live' || status === 'subscribing'

export const useRedisTabs = create<RedisTabs>()((set, get) => ({
  cli: new Map(),
  history: readHistory(),
  analyze: new Map(),
  pubsub: new Map(),

  updateCli: (tabId, change) =>
    set(({ cli }) => {
      const state = cli.get(tabId) ?? {
        entries: [],
        waiting: [],
        db: useSession.getState().redisDb,
        busy: false,
      }
      return { cli: new Map(cli).set(tabId, { ...state, ...change(state) }) }
    }),

  pushHistory(line) {
    const { history } = get()
    const longer = history.at(-1) === line ? history : [...history, line].slice(-HISTORY_MAX)
    writeHistory(longer)
    set({ history: longer })
  },

  updateAnalyze: (tabId, change) =>
    set(({ analyze }) => ({
      analyze: new Map(analyze).set(tabId, {
        ...(analyze.get(tabId) ?? DEFAULT_ANALYZE),
        ...change,
      }),
    })),

  async pubsubStart(tabId, channel, isPattern) {
    hearMessages()
    const before = get().pubsub.get(tabId)
    if (before && isOn(before)) return
    const started: PubsubTabState = {
      messages: [],
      seq: 0,
      dropped: 0,
      ...before,
      channel,
      pattern: isPattern,
      paused: false,
      error: null,
      status: 'subscribing',
      isCutOff: false,
    }
    set(({ pubsub }) => ({ pubsub: new Map(pubsub).set(tabId, started) }))
    const { pubsubPatch } = get()
    try {
      await ipc.redis.subscribe(channel, isPattern)
      // Whoever stopped it meanwhile has already sent the unsubscription. A second one would end that of another tab.
      if (get().pubsub.get(tabId)?.status === 'subscribing') pubsubPatch(tabId, { status: 'live' })
    } catch (error) {
      pubsubPatch(tabId, { status: 'error', error: errorText(error) })
    }
  },

  pubsubStop(tabId) {
    const state = get().pubsub.get(tabId)
    if (!state) return
    get().pubsubPatch(tabId, { status: 'stopped', paused: false })
    if (isOn(state)) unsubscribe(state)
  },

  pubsubPatch(tabId, change) {
    deliver() // messages that arrived before the change belong to the former state
    set(({ pubsub }) => {
      const state = pubsub.get(tabId)
      return state ? { pubsub: new Map(pubsub).set(tabId, { ...state, ...change }) } : {}
    })
  },
}))

function unsubscribe({ channel, pattern }: Pick<PubsubTabState, 'channel' | 'pattern'>): void {
  ipc.redis.unsubscribe(channel, pattern).catch(() => {}) // the tab has stopped either way
}

let isHearing = false
let arrived: RedisPubsubMessage[] = []
let delivery: ReturnType<typeof setTimeout> | undefined

function hearMessages(): void {
  if (isHearing || !('ketrelEvents' in globalThis)) return
  isHearing = true
  ketrelEvents.on('ketrel:redis:pubsub', (message) => {
    arrived.push(message)
    // In a window in the background, timers run rarely and the messages would pile up.
    if (arrived.length >= PUBSUB_MAX_MESSAGES) deliver()
    else delivery ??= setTimeout(deliver, GATHER_MS)
  })
}

function deliver(): void {
  clearTimeout(delivery)
  delivery = undefined
  if (arrived.length === 0) return
  const messages = arrived
  arrived = []
  const { pubsub } = useRedisTabs.getState()
  const link = messages.findLast((message) => message.isCutOff !== undefined)
  const changed = [...pubsub].flatMap(([tabId, state]): [string, PubsubTabState][] => {
    const own = messages.filter((message) => isFor(state, message))
    const { isCutOff = state.isCutOff } = link ?? {}
    const isSame = own.length === 0 && isCutOff === state.isCutOff
    return isSame ? [] : [[tabId, { ...withMessages(state, own), isCutOff }]]
  })
  if (changed.length > 0) useRedisTabs.setState({ pubsub: new Map([...pubsub, ...changed]) })
}

/** Whether the tab shows this message. The application's own notices are for all tabs. */
function isFor(tab: PubsubTabState, message: RedisPubsubMessage): boolean {
  if (tab.status !== 'live' || tab.paused) return false
  if (message.subscription === undefined) return message.channel === TAIL_SYSTEM_CHANNEL
  return message.pattern === tab.pattern && message.subscription === tab.channel
}

function withMessages(
  state: PubsubTabState,
  messages: readonly RedisPubsubMessage[],
): PubsubTabState {
  const numbered = messages.map((message, index) => ({ ...message, seq: state.seq + index + 1 }))
  const { rows, dropped } = pushCapped(state.messages, numbered, PUBSUB_MAX_MESSAGES)
  const leftOut = messages.reduce(
    (sum, { channel, message }) => sum + droppedFromNotice(channel, message),
    0,
  )
  return {
    ...state,
    messages: rows,
    seq: state.seq + messages.length,
    dropped: state.dropped + dropped + leftOut,
  }
}

useSession.subscribe(({ connectionGen, tabs, tabsSetAside }, previous) => {
  const { pubsub, cli, analyze, pubsubStop } = useRedisTabs.getState()
  if (connectionGen !== previous.connectionGen) stopAll()
  if (tabs === previous.tabs && tabsSetAside === previous.tabsSetAside) return
  const left = [...tabsSetAside.values()].flatMap((strip) => strip.tabs)
  const open = new Set([...tabs, ...left].map(({ id }) => id))
  const isClosed = (tabId: string) => !open.has(tabId)
  const closed = [...pubsub.keys(), ...cli.keys(), ...analyze.keys()].filter(isClosed)
  if (closed.length === 0) return
  closed.forEach(pubsubStop)
  const without = <State>(states: ByTab<State>): ByTab<State> =>
    new Map([...states].filter(([tabId]) => !closed.includes(tabId)))
  useRedisTabs.setState((now) => ({
    pubsub: without(now.pubsub),
    cli: without(now.cli),
    analyze: without(now.analyze),
  }))
})

/** Marks all subscriptions as stopped: the server forgot them with the connection on which they were made. */
function stopAll(): void {
  const error = 'Connection was re-established — subscribe again.'
  const { pubsub, pubsubPatch } = useRedisTabs.getState()
  for (const [tabId, state] of pubsub) {
    if (isOn(state)) pubsubPatch(tabId, { status: 'stopped', paused: false, error })
  }
}
