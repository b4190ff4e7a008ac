/*
 * Turns what the user types and picks into a new key query, which it hands to the parent through
 * onChange. It holds no query itself: the typed text is kept per tab in a store, and becomes the
 * applied match on Enter, or at once when the field is emptied. The two tables by type decide
 * which controls appear.
 */
import type { RedisValueType } from '../../../shared/redis/records'
import { ipc } from '../../base/ipc'
import { setTypedText, useTypedText } from '../../store/redis/typed-text'
import { Segmented } from '../../ui/segmented'
import { SidebarSearch } from '../../ui/sidebar-search'
import { StopPill } from '../../ui/stop-pill'
import { Strip } from '../../ui/strip'
import type { KeyQuery } from './use-key-reading'

export interface FilterBarProps {
  tabId: string
  type: RedisValueType
  query: KeyQuery
  isSearching: boolean
  onChange: (query: KeyQuery) => void
}

/** Filters and sorts the elements of a key. The server itself does both, where their type allows it. */
export function FilterBar({ tabId, type, query, isSearching, onChange }: FilterBarProps) {
  const noun = FILTERED_NOUN[type]
  // A sorted set loses its order switch while a pattern is applied. The chosen direction stays in
  // the query, so it is back when the pattern is cleared.
  const orders = query.match === '' ? ORDERS[type] : undefined
  // Types in neither table, such as string and list, get no bar at all.
  if (noun === undefined && orders === undefined) return null
  return (
    <Strip className="gap-2 bg-background">
      {noun !== undefined && (
        <MatchField
          tabId={tabId}
          noun={noun}
          applied={query.match}
          onApply={(match) => onChange({ ...query, match })}
        />
      )}
      {isSearching && query.match !== '' && (
        <StopPill
          label="Stop searching"
          title="Keep what was found so far"
          onStop={() => void ipc.redis.cancel().catch(() => {})} // if that fails, the bar still shows the search
        />
      )}
      {orders && (
        <Segmented
          ariaLabel="Order"
          variant="track"
          options={orders.map((label, index) => ({ value: String(index), label }))}
          value={query.reverse ? '1' : '0'}
          onChange={(order) => onChange({ ...query, reverse: order === '1' })}
          className="ml-auto"
        />
      )}
    </Strip>
  )
}

const FILTERED_NOUN: Partial<Record<RedisValueType, string>> = {
  hash: 'field',
  set: 'member',
  zset: 'member',
}

/**
 * The position matters: index 0 stands for the forward order and index 1 for reverse.
 */
const ORDERS: Partial<Record<RedisValueType, readonly [string, string]>> = {
  stream: ['Oldest first', 'Newest first'],
  zset: ['Lowest score', 'Highest score'],
}

function MatchField({
  tabId,
  noun,
  applied,
  onApply,
}: {
  tabId: string
  noun: string
  applied: string
  onApply: (match: string) => void
}) {
  const text = useTypedText(tabId)
  return (
    <SidebarSearch
      value={text}
      onChange={(typed) => {
        setTypedText(tabId, typed)
        // Emptying the field lifts the filter without Enter. If none was applied, the query is
        // left alone.
        if (typed === '' && applied !== '') onApply('')
      }}
      placeholder={`MATCH ${noun} pattern…`}
      ariaLabel="Filter elements (Enter to apply)"
      onKeyDown={(event) => {
        // While an input method is composing, Enter accepts its suggestion and must not apply a
        // half-written pattern.
        if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
        event.preventDefault()
        // Nothing but spaces becomes an empty match, which means no filter.
        onApply(text.trim())
      }}
      className="max-w-80"
    />
  )
}
