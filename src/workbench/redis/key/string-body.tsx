import { useMemo } from 'react'
import { prettyJson } from '../../../shared/json-text'
import type { RedisCell } from '../../../shared/redis/records'
import { cellBytes, cellText } from './cell-text'
import { hexDump } from './hex-dump'
import { ElementText } from './element-text'

export type StringView = 'auto' | 'raw' | 'hex'

export function StringBody({
  cell,
  masked,
  view,
}: {
  cell: RedisCell
  masked: string | null // shown in its place
  view: StringView
}) {
  const text = useMemo(() => shownText(masked ?? cell, view), [cell, masked, view])
  return <ElementText isWrapped={view !== 'hex'}>{text}</ElementText>
}

/** Returns the text to show. A JSON document is formatted; a number or a quoted text on its own stays as stored. */
function shownText(cell: RedisCell, view: StringView): string {
  if (view === 'hex') return hexDump(cellBytes(cell))
  const text = cellText(cell)
  const mayBeDocument = view === 'auto' && typeof cell === 'string' && /^\s*[[{]/.test(text)
  return (mayBeDocument && prettyJson(text)) || text
}
