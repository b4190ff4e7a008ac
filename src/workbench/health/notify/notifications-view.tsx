// A tab that listens to PostgreSQL's channels and shows what arrives, the newest first.

import { Eraser, Pause, Play, Send, X } from 'lucide-react'
import { useEffect, useMemo, useRef, useState, type ReactNode } from 'react'
import { isJson, prettyJson } from '../../../shared/json-text'
import { counted } from '../../../shared/plural'
import { matchesTailFilter, TAIL_MAX_MESSAGES, tailTime } from '../../store/notify/live-tail'
import {
  SILENT_TAB,
  useNotifications,
  type HeardNotification,
  type ListeningTab,
} from '../../store/notify/use-notifications'
import { useShownError } from '../../store/presentation/use-shown-error'
import { useTextMasking } from '../../store/presentation/use-text-masking'
import { useActiveTabSelect } from '../../store/panes/use-active-tab'
import { useWorkbench } from '../../store/use-workbench'
import { Badge } from '../../ui/badge'
import { Button } from '../../ui/button'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { EmptyState } from '../../ui/empty-state'
import { takeIdleFocus } from '../../ui/focus-work'
import { IconButton } from '../../ui/icon-button'
import { Input } from '../../ui/input'
import { Notice } from '../../ui/notice'
import { Pill } from '../../ui/pill'
import { SidebarSearch } from '../../ui/sidebar-search'
import { Spinner } from '../../ui/spinner'
import { Strip } from '../../ui/strip'
import { useStill } from '../../ui/use-still'
import { NotifyStrip } from './notify-strip'

export function NotificationsView() {
  const tabId = useActiveTabSelect((tab) => tab?.id)
  return tabId === undefined ? null : <Notifications key={tabId} tabId={tabId} />
}

function Notifications({ tabId }: { tabId: string }) {
  const tab = useNotifications(({ tabs }) => tabs.get(tabId) ?? SILENT_TAB)
  const [isSending, setSending] = useState(false)
  const shownError = useShownError()
  const { filter, error, lostChannels } = tab
  const [messages, notePointer] = useStill(tab.messages)
  const shown = useMemo(
    () => messages.filter(({ channel, payload }) => matchesTailFilter(channel, payload, filter)),
    [messages, filter],
  )
  return (
    <section aria-label="Notifications" className="flex min-h-0 flex-1 flex-col bg-background">
      <ChannelStrip tabId={tabId} tab={tab}>
        <IconButton
          label="Send a NOTIFY"
          variant="plain"
          active={isSending}
          onClick={() => setSending(!isSending)}
        >
          <Send />
        </IconButton>
      </ChannelStrip>
      {isSending && <NotifyStrip defaultChannel={tab.channels[0] ?? ''} />}
      {error !== null && (
        <Notice
          tone="danger"
          className="mx-2 my-2"
          action={
            lostChannels.length > 0 && (
              <Button
                type="button"
                size="xs"
                disabled={tab.isBusy}
                onClick={() => void useNotifications.getState().resume(tabId)}
              >
                Listen again
              </Button>
            )
          }
        >
          {shownError(error)}
        </Notice>
      )}
      {shown.length > 0 ? (
        <div onPointerMove={notePointer} className="contents">
          <MessageList tabId={tabId} messages={shown} />
        </div>
      ) : (
        <Nothing tab={tab} />
      )}
      <Strip footer className="px-4 text-12 whitespace-nowrap text-fg-2 tabular-nums">
        <span>
          {shown.length < messages.length && `${shown.length.toLocaleString()} of `}
          {counted(messages.length, 'message')}
        </span>
        <span>· newest first, capped at {TAIL_MAX_MESSAGES.toLocaleString()}</span>
        {tab.dropped > 0 && (
          <span className="text-warning-text">· {tab.dropped.toLocaleString()} dropped</span>
        )}
        {tab.isPaused && <span className="ml-auto">Paused — incoming messages are dropped</span>}
      </Strip>
    </section>
  )
}

interface ChannelStripProps {
  tabId: string
  tab: ListeningTab
  children: ReactNode // one more button
}

function ChannelStrip({ tabId, tab, children }: ChannelStripProps) {
  const [channel, setChannel] = useState('')
  const { listen, unlisten, patch, clear } = useNotifications.getState()
  const { channels, isBusy, isPaused } = tab
  const canListen = channel.trim() !== '' && !isBusy
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => takeIdleFocus(field.current), [])

  function startListening() {
    if (!canListen) return
    void listen(tabId, channel)
    setChannel('')
  }

  return (
    <Strip className="gap-2">
      <Input
        ref={field}
        data-work=""
        aria-label="Channel to listen to"
        placeholder="channel name"
        spellCheck={false}
        className="h-6 w-40 min-w-24 shrink font-mono"
        value={channel}
        onChange={(event) => setChannel(event.target.value)}
        onKeyDown={(event) => event.key === 'Enter' && startListening()}
      />
      <Pill disabled={!canListen} onClick={startListening}>
        {isBusy ? 'Listening…' : 'Listen'}
      </Pill>
      <ul
        aria-label="Channels"
        className="flex min-w-24 flex-1 scrollbar-none gap-1 overflow-x-auto"
      >
        {channels.map((name) => (
          <li key={name}>
            <Badge className="h-5.5 pr-0.5 font-mono">
              <span className="max-w-30 truncate" title={name}>
                {name}
              </span>
              <button
                type="button"
                aria-label={`Stop listening to ${name}`}
                title={`UNLISTEN ${name}`}
                className="rounded-xs p-0.5 outline-none hover:text-fg focus-visible:shadow-focus"
                onClick={() => unlisten(tabId, name)}
              >
                <X className="size-3" />
              </button>
            </Badge>
          </li>
        ))}
      </ul>
      <SidebarSearch
        className="h-6 min-h-6 w-52 min-w-30 shrink"
        placeholder="filter  (!not  channel:x)"
        ariaLabel="Filter messages"
        value={tab.filter}
        onChange={(filter) => patch(tabId, { filter })}
      />
      <IconButton
        label={isPaused ? 'Resume' : 'Pause'}
        variant="plain"
        active={isPaused}
        disabled={channels.length === 0}
        onClick={() => patch(tabId, { isPaused: !isPaused })}
      >
        {isPaused ? <Play /> : <Pause />}
      </IconButton>
      <IconButton
        label="Clear messages"
        variant="plain"
        disabled={tab.messages.length === 0}
        onClick={() => clear(tabId)}
      >
        <Eraser />
      </IconButton>
      {children}
    </Strip>
  )
}

function Nothing({ tab: { channels, messages, isBusy } }: { tab: ListeningTab }) {
  const [first] = channels
  if (isBusy) {
    return (
      <EmptyState
        title={
          <span className="flex items-center gap-2">
            <Spinner /> Connecting the listener…
          </span>
        }
      />
    )
  }
  if (messages.length > 0) return <EmptyState title="No message matches the filter" />
  if (first === undefined) {
    return (
      <EmptyState
        title="Not listening"
        hint="Enter a channel name above. Ketrel listens on its own connection, so your queries are not affected."
      />
    )
  }
  return (
    <EmptyState
      title="Waiting for notifications…"
      hint={
        <>
          Run <code className="font-mono">NOTIFY {first}, &apos;hello&apos;</code> from any session.
        </>
      }
    />
  )
}

interface MessageListProps {
  tabId: string
  messages: readonly HeardNotification[]
}

function MessageList({ tabId, messages }: MessageListProps) {
  const [selectedSeq, setSelectedSeq] = useState<number>()
  const selectedIndex = messages.findIndex(({ seq }) => seq === selectedSeq)
  const selected = messages[selectedIndex]
  const mask = useTextMasking()
  const columns = useMemo(() => columnsOf(mask), [mask])

  useEffect(() => {
    if (!selected) return
    inspect(tabId, selected)
    return () => {
      const { inspectedRow, setInspectedRow } = useWorkbench.getState()
      if (inspectedRow?.tabId === tabId) setInspectedRow(null)
    }
  }, [tabId, selected])

  return (
    <DataTable
      ariaLabel="Notifications"
      columns={columns}
      rows={messages}
      rowKey={({ seq }) => seq}
      rowNumbers={false}
      fixedWidths
      selectedIndex={selectedIndex < 0 ? null : selectedIndex}
      isLive
      onSelect={({ seq }) => setSelectedSeq(seq)}
    />
  )
}

/** Shows the message in the details panel. */
function inspect(
  tabId: string,
  { seq, channel, payload, pid, timestamp }: HeardNotification,
): void {
  const column = (name: string, dataTypeName: string) => ({ name, dataTypeID: 0, dataTypeName })
  const isDocument = /^\s*[[{]/.test(payload) && isJson(payload)
  useWorkbench.getState().setInspectedRow({
    tabId,
    rowNumber: seq,
    columnIndex: 2,
    columns: [
      column('time', 'received'),
      column('channel', pid === 0 ? 'channel' : `from pid ${pid}`),
      column('payload', isDocument ? 'json' : `${payload.length} chars`),
    ],
    row: [
      new Date(timestamp).toISOString(),
      channel,
      isDocument ? (prettyJson(payload) ?? payload) : payload,
    ],
  })
}

const LONGEST_CELL = 1_000 // characters; no window has room for more
const LONGEST_TOOLTIP = 400

function columnsOf(
  mask: ReturnType<typeof useTextMasking>,
): readonly DataTableColumn<HeardNotification>[] {
  const textOf = ({ payload }: HeardNotification) => mask('payload', payload)
  return [
    { key: 'time', label: 'time', width: 120, render: ({ timestamp }) => tailTime(timestamp) },
    {
      key: 'channel',
      label: 'channel',
      width: 170,
      render: ({ channel }) => channel,
      titleOf: ({ channel }) => channel,
    },
    {
      key: 'payload',
      label: 'payload',
      render: (message) => textOf(message).slice(0, LONGEST_CELL),
      titleOf: (message) => {
        const text = textOf(message)
        return text.length > LONGEST_TOOLTIP ? `${text.slice(0, LONGEST_TOOLTIP)}…` : text
      },
    },
  ]
}
