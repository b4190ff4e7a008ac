import { useState } from 'react'
import type { RedisValueType } from '../../../shared/redis/records'
import { ipc } from '../../base/ipc'
import { Segmented } from '../../ui/segmented'
import { SidebarSearch } from '../../ui/sidebar-search'
import { StopPill } from '../../ui/stop-pill'
import { Strip } from '../../ui/strip'
import type { KeyQuery } from './use-key-reading'

export interface FilterBarProps {
  type: RedisValueType
  query: KeyQuery
  isSearching: boolean
  onChange: (query: KeyQuery) => void
}

/** The server itself looks for elements and puts them in order, where their type allows it. */
export function FilterBar({ type, query, isSearching, onChange }: FilterBarProps) {
  const noun = FILTERED_NOUN[type]
  const orders = query.match === '' ? ORDERS[type] : undefined
  if (noun === undefined && orders === undefined) return null
  return (
    <Strip className="gap-2 bg-background">
      {noun !== undefined && (
        <MatchField
          noun={noun}
          applied={query.match}
          onApply={(match) => onChange({ ...query, match })}
        />
      )}
      {isSearching && query.match !== '' && (
        <StopPill
          label="Stop searching"
          title="Keep what was found so far"
          onStop={() => void ipc.redis.cancel().catch(() => {})} // then it goes on, as can be seen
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

const ORDERS: Partial<Record<RedisValueType, readonly [string, string]>> = {
  stream: ['Oldest first', 'Newest first'],
  zset: ['Lowest score', 'Highest score'],
}

function MatchField({
  noun,
  applied,
  onApply,
}: {
  noun: string
  applied: string
  onApply: (match: string) => void
}) {
  const [text, setText] = useState(applied)
  return (
    <SidebarSearch
      value={text}
      onChange={(typed) => {
        setText(typed)
        if (typed === '' && applied !== '') onApply('')
      }}
      placeholder={`MATCH ${noun} pattern…`}
      ariaLabel="Filter elements (Enter to apply)"
      onKeyDown={(event) => {
        if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
        event.preventDefault()
        onApply(text.trim())
      }}
      className="max-w-80"
    />
  )
}
