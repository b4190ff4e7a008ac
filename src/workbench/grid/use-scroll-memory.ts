// Remembers where the user was in a result. A tab that comes to the front again shows the same rows as before,
// while other rows, after turning a page or sorting, begin at their top.

import { useEffect, useLayoutEffect, useRef, type RefObject } from 'react'
import type { QueryResult } from '../../shared/results/query-result'
import type { WorkbenchTab } from '../store/session/workbench-tab'

const START = { top: 0, left: 0 }
const places = new WeakMap<QueryResult, typeof START>()

export function useScrollMemory(
  area: RefObject<HTMLElement | null>,
  { kind, page, pageSize, sortColumn, tableSort, filters }: WorkbenchTab,
  result: QueryResult,
): void {
  // Recorded on every scroll event: asking the page later would lay it out, for every result of a running script.
  const place = useRef(START)
  const isTable = kind === 'table' // a table that is read again keeps its place
  useLayoutEffect(() => {
    const element = area.current
    if (!element) return
    const wanted = places.get(result) ?? (isTable ? place.current : START)
    if (wanted.top !== place.current.top || wanted.left !== place.current.left) {
      element.scrollTo(wanted)
      place.current = wanted
    }
    const note = () => (place.current = { top: element.scrollTop, left: element.scrollLeft })
    element.addEventListener('scroll', note, { passive: true })
    return () => {
      element.removeEventListener('scroll', note)
      places.set(result, place.current)
    }
  }, [area, result, isTable])

  const isFirst = useRef(true)
  useEffect(() => {
    if (isFirst.current) isFirst.current = false
    else if (place.current.top > 0) area.current?.scrollTo({ top: 0 })
  }, [area, page, pageSize, sortColumn, tableSort, filters])
}
