// Does a list that answers reorder all the time scroll with its selected row? Yes, until the user scrolls that row out of
// sight. From then on only their own steps bring it back: another selection, a search, a key.

import { useEffect, useLayoutEffect, useRef, type RefObject } from 'react'
import { isHandActing } from '../base/hand-rests'
import { HEADER_HEIGHT_PX, ROW_HEIGHT_PX } from './row-window'

/** `row` is the place of the selected one among `rows`, or null. `scrollToRow` brings a row into view. */
export function useFollowedRow(
  area: RefObject<HTMLElement | null>,
  rows: readonly unknown[],
  row: number | null,
  scrollToRow: (row: number) => void,
): void {
  // After the user has scrolled, the next answer finds out whether the row was still in sight.
  const state = useRef<'followed' | 'undecided' | 'away'>('followed')
  const seen = useRef({ row, scrollTop: 0, height: Infinity }) // before that answer
  const follows = useRef(true) // this answer, whatever the hand does until the list scrolls

  useEffect(() => {
    const element = area.current!
    const noteScroll = () => {
      seen.current.scrollTop = element.scrollTop
      seen.current.height = element.clientHeight
    }
    // A scroll event doesn't tell who scrolled: the browser does it, too, to keep in its place what is read.
    const noteHand = ({ type, target }: Event) => {
      const isOnScrollBar = target === element
      if (type !== 'wheel' && !isOnScrollBar) return
      state.current = 'undecided'
      noteScroll() // there may be nothing to scroll
    }
    // The buttons of a row that is out of sight would still take the keys.
    const noteFocus = ({ target }: Event) => {
      if (target !== element) state.current = 'followed'
    }
    element.addEventListener('wheel', noteHand, { passive: true })
    element.addEventListener('pointerdown', noteHand)
    element.addEventListener('scroll', noteScroll, { passive: true })
    element.addEventListener('focusin', noteFocus)
    return () => {
      element.removeEventListener('wheel', noteHand)
      element.removeEventListener('pointerdown', noteHand)
      element.removeEventListener('scroll', noteScroll)
      element.removeEventListener('focusin', noteFocus)
    }
  }, [area])

  useLayoutEffect(() => {
    const isDragging = area.current!.matches(':active') // the scroll bar
    if (state.current === 'undecided' && !isDragging) {
      const top = (seen.current.row ?? Infinity) * ROW_HEIGHT_PX - seen.current.scrollTop
      const wasInSight = top > -ROW_HEIGHT_PX && top < seen.current.height - HEADER_HEIGHT_PX
      state.current = wasInSight ? 'followed' : 'away'
    }
    follows.current = state.current === 'followed'
    seen.current.row = row
  }, [area, rows, row])

  useEffect(() => {
    const isOwnStep = isHandActing()
    if (isOwnStep) state.current = 'followed'
    if (row !== null && (isOwnStep || follows.current)) scrollToRow(row)
  }, [row, scrollToRow])
}
