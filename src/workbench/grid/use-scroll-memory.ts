// Where the user was in a result. A tab that comes to the front again shows the same rows as before, while
// other rows, after turning a page or sorting, begin at their top.

import { useEffect, useLayoutEffect, useRef, type RefObject } from 'react'
import type { QueryResult } from '../../shared/results/query-result'
import type { WorkbenchTab } from '../store/workbench-tab'

const places = new WeakMap<QueryResult, { top: number; left: number }>()

export function useScrollMemory(
  area: RefObject<HTMLElement | null>,
  { page, pageSize, sortColumn, tableSort, filters, activeResultIndex }: WorkbenchTab,
  result: QueryResult,
): void {
  useLayoutEffect(() => {
    const element = area.current
    const place = places.get(result)
    if (place) element?.scrollTo(place)
    return () => {
      if (element) places.set(result, { top: element.scrollTop, left: element.scrollLeft })
    }
  }, [area, result])

  const isFirst = useRef(true)
  useEffect(() => {
    if (isFirst.current) isFirst.current = false
    else if (area.current) area.current.scrollTop = 0
  }, [area, page, pageSize, sortColumn, tableSort, filters, activeResultIndex])
}
