// A tab that follows a Redis channel, or all channels of a pattern, and shows what arrives, the newest first.

import { Eraser, Pause, Play } from 'lucide-react'
import { useEffect, useMemo, type ReactNode } from 'react'
import { plural } from '../../../shared/plural'
import { matchesTailFilter } from '../../store/notify/live-tail'
import { useShownError } from '../../store/presentation/use-shown-error'
import type { PubsubTabState } from '../../store/redis/redis-tab-state'
import { setTypedText, useTypedText } from '../../store/redis/typed-text'
import { PUBSUB_MAX_MESSAGES, useRedisTabs } from '../../store/redis/use-redis-tabs'
import { Badge } from '../../ui/badge'
import { EmptyState } from '../../ui/empty-state'
import { IconButton } from '../../ui/icon-button'
import { Loading } from '../../ui/loading'
import { Notice } from '../../ui/notice'
import { Pill } from '../../ui/pill'
import { SidebarSearch } from '../../ui/sidebar-search'
import { useStill } from '../../ui/use-still'
import { ViewFooter } from '../../ui/view-footer'
import { ViewToolbar } from '../../ui/view-toolbar'
import { typeableKey } from '../key-label'
import type { RedisTab } from '../redis-views'
import { isKeyeventPattern } from './keyevents'
import { KeyspaceBanner } from './keyspace-banner'
import { MessageTable } from './message-table'
import { StatusChip } from './status-chip'

/**
 * Stands in until the store has an entry for the tab. It must be one constant: a selector that
 * built a new object each time would look like a change to the store's hook on every check.
 */
const NOT_STARTED: PubsubTabState = {
  channel: '',
  pattern: false,
  messages: [],
  seq: 0,
  dropped: 0,
  paused: false,
  status: 'subscribing',
  isCutOff: false,
  error: null,
}

/**
 * Messages run from the store through useStill and then the text filter into the table. The
 * toolbar gets the store's state directly, so its buttons follow the subscription itself and not
 * the list on display.
 */
export function RedisPubsubView({ tab }: { tab: RedisTab }) {
  const { id, redisChannel: channel = '', redisPattern: isPattern = false } = tab
  // Selects the entry of this tab alone, so a replaced entry of another tab does not redraw this
  // view.
  const state = useRedisTabs(({ pubsub }) => pubsub.get(id) ?? NOT_STARTED)
  const { error } = state
  // The filter and both counts in the footer work on this list, not on state.messages, so the
  // table and its numbers agree. The second value must receive the pointer's moves over the table.
  const [messages, notePointer] = useStill(state.messages)
  const shownText = useShownError()
  const filter = useTypedText(id)
  // The name alone is not enough: subscribed to without a pattern, the star would be a literal
  // character and match no event channel.
  const isKeyevents = isPattern && isKeyeventPattern(channel)
  const shown = useMemo(
    () => messages.filter((row) => matchesTailFilter(row.channel, row.message, filter)),
    [messages, filter],
  )
  // Starts a tail only if the store has no entry for the tab. Coming back to a tab therefore finds
  // its messages, and one that was stopped stays stopped until the user subscribes again. There is
  // no cleanup, so leaving the view does not unsubscribe here.
  useEffect(() => {
    const { pubsub, pubsubStart } = useRedisTabs.getState()
    if (!pubsub.has(id)) void pubsubStart(id, channel, isPattern)
  }, [id, channel, isPattern])

  // An error is shown above the rows and does not replace them, so what arrived earlier remains
  // readable. The footer names the total only when the filter hides something: 12 shown out of 340
  // reads "12 of 340 messages", and the noun follows the total.
  return (
    <section
      aria-label={`Messages on ${typeableKey(channel)}`}
      className="@container/tail flex min-h-0 min-w-0 flex-1 flex-col bg-background"
    >
      <TailToolbar tabId={id} channel={channel} isPattern={isPattern} state={state} />
      {isKeyevents && <KeyspaceBanner />}
      {error !== null && (
        <Notice tone="danger" className="m-2">
          {shownText(error)}
        </Notice>
      )}
      {shown.length > 0 ? (
        <div onPointerMove={notePointer} className="contents">
          <MessageTable tabId={id} channel={channel} messages={shown} isKeyevents={isKeyevents} />
        </div>
      ) : (
        <NoMessages state={state} channel={channel} isKeyevents={isKeyevents} />
      )}
      <ViewFooter className="gap-1 tabular-nums">
        <span>
          {shown.length.toLocaleString('en-US')}
          {shown.length < messages.length && ` of ${messages.length.toLocaleString('en-US')}`}{' '}
          {plural(messages.length, 'message')}
        </span>
        <span>· newest first, capped at {PUBSUB_MAX_MESSAGES.toLocaleString('en-US')}</span>
        {state.dropped > 0 && (
          <span className="text-warning-text">
            · {state.dropped.toLocaleString('en-US')} dropped
          </span>
        )}
        {state.paused && <span className="ml-auto">Paused — incoming messages are dropped</span>}
      </ViewFooter>
    </section>
  )
}

interface TailToolbarProps {
  tabId: string
  channel: string
  isPattern: boolean
  state: PubsubTabState
}

/**
 * Holds no state of its own: each control writes to the store under the tab's id, and the result
 * comes back through the state property. The filter text is kept there too, which is how the view
 * and this field share it.
 */
function TailToolbar({ tabId, channel, isPattern, state }: TailToolbarProps) {
  const { messages, paused, status } = state
  // Only actions are taken from the store here, so a plain read without a subscription is enough.
  const { pubsubStart, pubsubStop, pubsubPatch } = useRedisTabs.getState()
  // Subscribing counts as on, so the pill already reads "Unsubscribe" but stays disabled until
  // that phase ends. From stopped or error it starts the same channel again.
  const isOn = status === 'live' || status === 'subscribing'
  // Pause works only while live. Clearing names the messages and the dropped count but not seq, by
  // which the table tells its rows apart.
  return (
    // Where the name and the buttons do not fit side by side, a second line begins.
    <ViewToolbar className="h-auto min-h-9.5 flex-wrap gap-y-1 py-1">
      <div className="flex min-w-0 grow basis-56 items-center gap-2">
        <Badge tone={isPattern ? 'accent' : 'neutral'}>{isPattern ? 'psub' : 'sub'}</Badge>
        <h2 title={typeableKey(channel)} className="min-w-0 truncate font-mono font-semibold">
          {typeableKey(channel)}
        </h2>
        <StatusChip state={state} />
      </div>
      <div className="ml-auto flex min-w-0 items-center gap-2">
        <SidebarSearch
          className="h-6 min-h-6 w-44 shrink"
          placeholder="filter  (!not  channel:x)"
          ariaLabel="Filter messages"
          value={useTypedText(tabId)}
          onChange={(filter) => setTypedText(tabId, filter)}
        />
        <IconButton
          variant="plain"
          label={paused ? 'Resume' : 'Pause'}
          active={paused}
          disabled={status !== 'live'}
          onClick={() => pubsubPatch(tabId, { paused: !paused })}
        >
          {paused ? <Play /> : <Pause />}
        </IconButton>
        <IconButton
          variant="plain"
          label="Clear messages"
          disabled={messages.length === 0}
          onClick={() => pubsubPatch(tabId, { messages: [], dropped: 0 })}
        >
          <Eraser />
        </IconButton>
        <Pill
          disabled={status === 'subscribing'}
          onClick={() => (isOn ? pubsubStop(tabId) : void pubsubStart(tabId, channel, isPattern))}
        >
          {isOn ? 'Unsubscribe' : 'Subscribe'}
        </Pill>
      </div>
    </ViewToolbar>
  )
}

interface NoMessagesProps {
  state: PubsubTabState
  channel: string
  isKeyevents: boolean
}

/**
 * Fills the place of the table whenever no row is left to show, be it that nothing came or that
 * the filter matches nothing.
 */
function NoMessages({ state: { status }, channel, isKeyevents }: NoMessagesProps): ReactNode {
  // There is no default, so a status added later needs its own case or this area stays blank.
  switch (status) {
    case 'subscribing':
      return <Loading>Subscribing…</Loading>
    case 'live':
      // The hint offers a command that produces a message: a change to a key for event tails,
      // otherwise a PUBLISH to the channel's own name.
      return (
        <EmptyState
          title="Waiting for messages…"
          hint={
            isKeyevents ? (
              'Change any key, e.g. SET demo 1, to see its event here.'
            ) : (
              <>
                Publish with{' '}
                <code className="font-mono wrap-anywhere">
                  PUBLISH {typeableKey(channel)} hello
                </code>{' '}
                to see it here.
              </>
            )
          }
        />
      )
    case 'stopped':
      return <EmptyState title="Not subscribed" hint="Subscribe again to resume the tail." />
    case 'error':
      // The view has its own notice for the error, so no text is repeated. The empty block takes
      // up the free height and keeps the footer at the bottom.
      return <div className="flex-1" />
  }
}
