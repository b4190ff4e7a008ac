import { useMemo } from 'react'
import { useSearchTab } from '../../store/opensearch/use-os-store'
import type { ShownPage } from './search-pages'

/** The page of hits that the tab holds; null before a search has found any. */
export function useShownPage(tabId: string): ShownPage | null {
  const { result, baseBody, page, pageSize, cursors } = useSearchTab(tabId)
  return useMemo(
    () =>
      result && baseBody !== null
        ? { result, baseBody, page, pageSize, cursor: cursors[page] ?? {} }
        : null,
    [result, baseBody, page, pageSize, cursors],
  )
}
