// Which presses hit a row that an answer has only just put there? Rows come and go while they are read again, and the
// hand was on its way to the one that lay there before. So a row takes no press for a moment after it has come to
// another's place, unless the user has moved it: scrolled, folded, sorted, paged.

import { useLayoutEffect, useRef, type MouseEvent } from 'react'
import { hadSetOutBefore, isHandActing, ON_ITS_WAY_MS } from '../base/hand-rests'
import { refusePress } from './unread-buttons'

type RowKey = string | number

export interface DrawnRows {
  readonly start: number // the place of the first one in the list
  readonly keys: readonly RowKey[]
  readonly asked?: unknown // the page or order that the user wants: the rows that come for it take presses at once
}

interface RowPlace {
  readonly key: RowKey
  readonly movedAt: number
}

/** Returns the handlers for the element around the rows. The `id` of each row ends with its place in the list. */
export function useMovedRows({ start, keys, asked }: DrawnRows) {
  const places = useRef<ReadonlyMap<number, RowPlace>>(new Map())
  const answered = useRef(asked)
  useLayoutEffect(() => {
    const before = places.current
    const isMoved = keys.some((key, offset) => (before.get(start + offset)?.key ?? key) !== key)
    const isOwnDoing = isHandActing() || !Object.is(asked, answered.current)
    const movedAt = isOwnDoing ? -Infinity : performance.now()
    places.current = new Map(
      keys.map((key, offset) => {
        const place = before.get(start + offset)
        const isNew = place === undefined // scrolled to, or where there was no row
        return [
          start + offset,
          place?.key === key ? place : { key, movedAt: isNew ? -Infinity : movedAt },
        ]
      }),
    )
    if (isMoved) answered.current = asked
  })

  function judge(event: MouseEvent): void {
    const row = (event.target as Element).closest('[role="row"], [role="treeitem"]')
    const isByPointer = event.detail > 0 || event.button === 2
    if (!row?.id || !isByPointer) return
    const place = places.current.get(Number(row.id.slice(row.id.lastIndexOf('-') + 1)))
    if (!place) return
    if (hadSetOutBefore(place.movedAt)) {
      refusePress(event.nativeEvent, row, place.movedAt + ON_ITS_WAY_MS)
    }
  }

  return { onClickCapture: judge, onDoubleClickCapture: judge, onContextMenuCapture: judge }
}
