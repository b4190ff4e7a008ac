// The tabs that listen to PostgreSQL's channels: what each listens to, and the newest of what it heard.
//
// Notifications come by the thousand. They are gathered for a moment and then given to all tabs in one change, so
// that the window is drawn a few times a second, however fast a channel is.

import { create } from 'zustand'
import { errorText } from '../../../shared/errors/error-text'
import type { PgNotification } from '../../../shared/notifications/listen-notify'
import { ipc } from '../../base/ipc'
import { droppedFromNotice, pushCapped, TAIL_MAX_MESSAGES, TAIL_SYSTEM_CHANNEL } from './live-tail'
import { useSession } from '../use-session'

const GATHER_MS = 100

export interface HeardNotification extends PgNotification {
  readonly seq: number // counts what the tab has heard, from 1
}

export interface ListeningTab {
  readonly channels: readonly string[]
  readonly lostChannels: readonly string[] // until the connection broke
  readonly messages: readonly HeardNotification[] // the newest first
  readonly isPaused: boolean
  readonly filter: string
  readonly dropped: number
  readonly seq: number
  readonly error: string | null
  readonly isBusy: boolean
}

export const SILENT_TAB: ListeningTab = {
  channels: [],
  lostChannels: [],
  messages: [],
  isPaused: false,
  filter: '',
  dropped: 0,
  seq: 0,
  error: null,
  isBusy: false,
}

export interface Notifications {
  readonly tabs: ReadonlyMap<string, ListeningTab>

  patch(tabId: string, change: Partial<ListeningTab>): void
  clear(tabId: string): void
  /** Resolves when the server has answered; a failure is shown in the tab. */
  listen(tabId: string, channel: string): Promise<void>
  /** Listens again to all that was lost with the connection. */
  resume(tabId: string): Promise<void>
  unlisten(tabId: string, channel: string): void
}

export const useNotifications = create<Notifications>()((set, get) => ({
  tabs: new Map(),

  patch(tabId, change) {
    deliver() // messages that arrived before the change belong to the former state
    set(({ tabs }) => ({
      tabs: new Map(tabs).set(tabId, { ...(tabs.get(tabId) ?? SILENT_TAB), ...change }),
    }))
  },

  clear: (tabId) => get().patch(tabId, { messages: [], dropped: 0 }),

  async listen(tabId, name) {
    const channel = name.trim()
    if (channel === '' || get().tabs.get(tabId)?.channels.includes(channel)) return
    await startListening(tabId, [channel])
  },

  async resume(tabId) {
    const { lostChannels: lost, channels } = get().tabs.get(tabId) ?? SILENT_TAB
    const wanted = lost.filter((name) => !channels.includes(name)) // the user may have typed some in again
    const lostChannels = await startListening(tabId, wanted)
    if (get().tabs.has(tabId)) get().patch(tabId, { lostChannels })
  },

  unlisten(tabId, channel) {
    const { tabs, patch } = get()
    const channels = tabs.get(tabId)?.channels ?? []
    patch(tabId, { channels: channels.filter((name) => name !== channel) })
    stopUnlessWanted(channel)
  },
}))

let awaited: readonly string[] = [] // channels for which a tab waits for the server

/** Listens to one channel after the other. Stops at the first failure, and returns the channels that are left. */
async function startListening(
  tabId: string,
  channels: readonly string[],
): Promise<readonly string[]> {
  hearNotifications()
  const { patch } = useNotifications.getState()
  const { connectionGen } = useSession.getState()
  const tabNow = () => useNotifications.getState().tabs.get(tabId)
  patch(tabId, { isBusy: true, error: null })
  for (const [index, channel] of channels.entries()) {
    let error: string | null = null
    awaited = [...awaited, channel]
    try {
      await ipc.pgListen.start(channel)
      if (connectionGen !== useSession.getState().connectionGen) error = RE_ESTABLISHED
    } catch (failure) {
      error = errorText(failure)
    }
    awaited = awaited.toSpliced(awaited.indexOf(channel), 1)
    const tab = tabNow()
    if (!tab) {
      stopUnlessWanted(channel) // the tab was closed meanwhile
      return []
    }
    if (error !== null) {
      patch(tabId, { isBusy: false, error })
      return channels.slice(index)
    }
    patch(tabId, { channels: [...tab.channels, channel] })
  }
  patch(tabId, { isBusy: false })
  return []
}

const RE_ESTABLISHED = 'Connection was re-established — start listening again.'

/** Stops listening to a channel that no tab needs. The worker listens to it once for all tabs. */
function stopUnlessWanted(channel: string): void {
  if (awaited.includes(channel)) return
  const { tabs } = useNotifications.getState()
  if ([...tabs.values()].some(({ channels }) => channels.includes(channel))) return
  ipc.pgListen.stop(channel).catch(() => {}) // the tab has stopped either way
}

let isHearing = false
let arrived: PgNotification[] = []
let delivery: ReturnType<typeof setTimeout> | undefined

function hearNotifications(): void {
  if (isHearing || !('ketrelEvents' in globalThis)) return
  isHearing = true
  ketrelEvents.on('ketrel:pg:notification', (notification) => {
    arrived.push(notification)
    // In a window in the background, timers run rarely and the messages would pile up.
    if (arrived.length >= TAIL_MAX_MESSAGES) deliver()
    else delivery ??= setTimeout(deliver, GATHER_MS)
  })
}

function deliver(): void {
  clearTimeout(delivery)
  delivery = undefined
  if (arrived.length === 0) return
  const heard = arrived
  arrived = []
  updateTabs((tab) => (tab.channels.length > 0 ? afterHearing(tab, heard) : tab))
}

/** Adds to a tab the messages of its own channels, and the application's notices, which are for every tab. */
function afterHearing(tab: ListeningTab, heard: readonly PgNotification[]): ListeningTab {
  const own = heard.filter(
    ({ channel, pid }) =>
      !tab.isPaused && (isOwnNotice(channel, pid) || tab.channels.includes(channel)),
  )
  const numbered = own.map((message, index) => ({ ...message, seq: tab.seq + index + 1 }))
  const { rows, dropped } = pushCapped(tab.messages, numbered)
  const leftOut = own.reduce(
    (sum, { channel, pid, payload }) =>
      sum + (isOwnNotice(channel, pid) ? droppedFromNotice(channel, payload) : 0),
    0,
  )
  const after = {
    ...tab,
    messages: rows,
    seq: tab.seq + own.length,
    dropped: tab.dropped + dropped + leftOut,
  }
  // A paused tab learns of the loss too, or it would wait for messages for ever once it goes on.
  const isLost = heard.some(
    ({ channel, pid, payload }) =>
      isOwnNotice(channel, pid) && payload.includes('connection was lost'),
  )
  return isLost ? withoutChannels(after, 'The listener connection was lost.') : after
}

/** Whether the application itself sent this notice. Anybody can use the channel's name, but not process 0. */
function isOwnNotice(channel: string, pid: number): boolean {
  return channel === TAIL_SYSTEM_CHANNEL && pid === 0
}

function withoutChannels(tab: ListeningTab, error: string): ListeningTab {
  return { ...tab, channels: [], lostChannels: tab.channels, isBusy: false, error }
}

let lastConnectionId = useSession.getState().activeConfig?.id

useSession.subscribe(({ activeConfig, connectionGen, tabs: open }, previous) => {
  const isSameSession = connectionGen === previous.connectionGen
  if (activeConfig && activeConfig.id !== lastConnectionId) {
    lastConnectionId = activeConfig.id
    useNotifications.setState({ tabs: new Map() })
  } else if (!isSameSession) {
    deliver()
    updateTabs((tab) => (tab.channels.length > 0 ? withoutChannels(tab, RE_ESTABLISHED) : tab))
  }
  if (open === previous.tabs) return
  const all = [...useNotifications.getState().tabs]
  const closed = all.filter(([tabId]) => !open.some(({ id }) => id === tabId))
  if (closed.length === 0) return
  useNotifications.setState({ tabs: new Map(all.filter((entry) => !closed.includes(entry))) })
  if (isSameSession) closed.flatMap(([, { channels }]) => channels).forEach(stopUnlessWanted)
})

function updateTabs(change: (tab: ListeningTab) => ListeningTab): void {
  const { tabs } = useNotifications.getState()
  useNotifications.setState({
    tabs: new Map([...tabs].map(([tabId, tab]) => [tabId, change(tab)])),
  })
}
