import { useMemo } from 'react'
import { prettyJson } from '../../../shared/json-text'
import type { RedisCell } from '../../../shared/redis/records'
import { useTextMasking } from '../../store/presentation/use-text-masking'
import { cellBytes, cellText } from './cell-text'
import { hexDump } from './hex-dump'
import { ValueText } from './value-text'

export type StringView = 'auto' | 'raw' | 'hex'

export function StringBody({
  name,
  cell,
  view,
}: {
  name: string // by which one knows whether the value is sensitive
  cell: RedisCell
  view: StringView
}) {
  const mask = useTextMasking()
  const text = useMemo(() => {
    const stored = cellText(cell)
    const masked = mask(name, stored)
    return shownText(masked === stored ? cell : masked, view)
  }, [name, cell, view, mask])
  return <ValueText isWrapped={view !== 'hex'}>{text}</ValueText>
}

/** A document is laid out; a number or a quoted text on its own is shown as it is stored. */
function shownText(cell: RedisCell, view: StringView): string {
  if (view === 'hex') return hexDump(cellBytes(cell))
  const text = cellText(cell)
  const mayBeDocument = view === 'auto' && typeof cell === 'string' && /^\s*[[{]/.test(text)
  return (mayBeDocument && prettyJson(text)) || text
}
