/*
 * Shows the messages of one tail as a table and passes the selected one on to the details panel.
 * The selection is held as a sequence number and looked up again on each render, so it survives
 * rows moving. Before display, notices pass through a filter for presentations, and the columns
 * depend on whether the tail follows key events.
 */
import { useEffect, useMemo, useState } from 'react'
import { isJson, prettyJson } from '../../../shared/json-text'
import { displayRedisKey } from '../../../shared/redis/wire-key'
import { tailTime } from '../../store/notify/live-tail'
import { usePresenting } from '../../store/presentation/use-presenting'
import { useTextMasking } from '../../store/presentation/use-text-masking'
import type { TailedMessage } from '../../store/redis/redis-tab-state'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { typeableKey } from '../key-label'
import { useInspectedRow, type InspectedFacts } from '../use-inspected-row'
import { eventOfChannel } from './keyevents'

const LONGEST_CELL = 1_000 // more fits into no window
const LONGEST_TOOLTIP = 400

export interface MessageTableProps {
  tabId: string
  channel: string
  messages: readonly TailedMessage[]
  isKeyevents: boolean
}

/** The selection stays with its message while others arrive above it. */
export function MessageTable({ tabId, channel, messages, isKeyevents }: MessageTableProps) {
  const [selectedSeq, setSelectedSeq] = useState<number | null>(null)
  // With no match the index is -1, and reading the list at -1 gives undefined, so selected is
  // empty too.
  const index = messages.findIndex(({ seq }) => seq === selectedSeq)
  const selected = messages[index]
  // The chosen message may have been filtered out or removed. Clearing the number keeps the
  // selection from coming back by itself if the message reappears.
  const isGone = selectedSeq !== null && !selected
  useEffect(() => {
    if (isGone) setSelectedSeq(null)
  }, [isGone])
  const presenting = usePresenting()
  const mask = useTextMasking()
  // The memo keeps the same columns between renders until the kind of tail or the mask changes.
  const columns = useMemo(
    () => (isKeyevents ? KEYEVENT_COLUMNS : columnsOf(mask)),
    [isKeyevents, mask],
  )
  // The memo matters here: the panel is filled anew for each new record, so without it every
  // arriving message would do that again.
  useInspectedRow(
    tabId,
    useMemo(
      () => (selected ? factsOf(shownNotice(presenting, selected)) : null),
      [selected, presenting],
    ),
  )
  // Maps one to one and in order, so the index found in messages also fits these rows.
  const rows = useMemo(
    () => messages.map((message) => shownNotice(presenting, message)),
    [messages, presenting],
  )
  return (
    <DataTable
      ariaLabel={`Messages on ${typeableKey(channel)}`}
      columns={columns}
      rows={rows}
      rowKey={({ seq }) => seq}
      rowNumbers={false}
      fixedWidths
      selectedIndex={index < 0 ? null : index}
      isLive
      onSelect={({ seq }) => setSelectedSeq(seq)}
    />
  )
}

/** Our own notices may name a server, which an audience may not know. */
function shownNotice(presenting: boolean, row: TailedMessage): TailedMessage {
  // Only rows without a subscription are notices; received messages pass unchanged.
  if (!presenting || row.subscription !== undefined) return row
  // Replaces each word that has a colon and digits: "Lost cache:6379 again" becomes "Lost •••
  // again".
  return { ...row, message: row.message.replace(/(?<!\S)\S+:\d+\b/g, '•••') }
}

function factsOf({ seq, channel, message, pattern, timestamp }: TailedMessage): InspectedFacts {
  // The cheap look at the first character comes first, so only texts that begin like an object or
  // array are parsed. A bare 42 is valid JSON but is shown as it came.
  const isDocument = /^\s*[[{]/.test(message) && isJson(message)
  return {
    rowNumber: seq,
    columnIndex: 2,
    facts: [
      ['time', 'received', new Date(timestamp).toISOString()],
      ['channel', pattern ? 'psub match' : 'channel', displayRedisKey(channel)],
      [
        'payload',
        `${message.length.toLocaleString('en-US')} chars`,
        isDocument ? (prettyJson(message) ?? message) : message,
      ],
    ],
  }
}

type MessageColumn = DataTableColumn<TailedMessage>

const TIME: MessageColumn = {
  key: 'time',
  label: 'time',
  width: 116,
  render: ({ timestamp }) => tailTime(timestamp),
}

/** Builds the column for the text of a message. `shown` returns what an audience may see of it. */
function payloadColumn(label: string, shown = (text: string) => text): MessageColumn {
  // Texts are cut before they are handed to shown, so a huge message costs no more than a cell or
  // tooltip full.
  return {
    key: 'payload',
    label,
    render: ({ message }) => shown(message.slice(0, LONGEST_CELL)),
    titleOf({ message }) {
      const start = shown(message.slice(0, LONGEST_TOOLTIP))
      // Judged by the uncut length: 400 characters appear whole, 401 appear as the first 400 and
      // an ellipsis.
      return message.length > LONGEST_TOOLTIP ? `${start}…` : start
    },
  }
}

function columnsOf(mask: ReturnType<typeof useTextMasking>): readonly MessageColumn[] {
  return [
    TIME,
    {
      key: 'channel',
      label: 'channel',
      width: 180,
      render: ({ channel }) => typeableKey(channel),
      titleOf: ({ channel }) => typeableKey(channel),
    },
    payloadColumn('payload', (text) => mask('payload', text)),
  ]
}

/**
 * For key events the channel carries the name of the event and the message is the key, hence the
 * other headings. Without an event in the channel name, the whole channel is shown.
 */
const KEYEVENT_COLUMNS: readonly MessageColumn[] = [
  TIME,
  {
    key: 'event',
    label: 'event',
    width: 130,
    render: ({ channel }) => eventOfChannel(channel) ?? channel,
    titleOf: ({ channel }) => channel,
  },
  payloadColumn('key'),
]
