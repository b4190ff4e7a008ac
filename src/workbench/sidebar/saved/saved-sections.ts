import type { SavedQuery } from '../../../shared/settings/saved-query'
import { savedQueryFolders } from '../../store/tabs/saved-query'
import { fuzzyFilter } from '../../ui/fuzzy-match'

export interface SavedSection {
  readonly key: string
  readonly label: string
  readonly queries: readonly SavedQuery[]
}

export const FAVORITES_KEY = 'favorites'

/** Favourites first, then the folders, then what is in neither; only those in which something is found. */
export function savedSections(queries: readonly SavedQuery[], search: string): SavedSection[] {
  const found = fuzzyFilter(queries, search, searchedText)
  const others = found.filter(({ favorite }) => !favorite)
  const sections = [
    { key: FAVORITES_KEY, label: 'Favourites', queries: found.filter(({ favorite }) => favorite) },
    ...savedQueryFolders(queries).map((folder) => ({
      key: `folder:${folder}`,
      label: folder,
      queries: others.filter((query) => query.folder === folder),
    })),
    { key: 'ungrouped', label: 'Ungrouped', queries: others.filter(({ folder }) => !folder) },
  ]
  return sections.filter((section) => section.queries.length > 0)
}

/**
 * Returns the sections of which some row is among those in view, with the head if it is, and those queries. A
 * section's head counts as a row; a closed section has no other.
 */
export function rowsInView(
  sections: readonly SavedSection[],
  closed: ReadonlySet<string>,
  { start, end }: { readonly start: number; readonly end: number },
) {
  let next = 0
  return sections.flatMap((section) => {
    const head = next
    const queries = closed.has(section.key) ? [] : section.queries
    next += 1 + queries.length
    if (next <= start || head >= end) return []
    const shown = queries.slice(Math.max(0, start - head - 1), end - head - 1)
    return { section, showsHead: head >= start, shown }
  })
}

function searchedText(query: SavedQuery): string {
  const { name } = query
  return query.kind === 'sql' ? `${name} ${query.sql}` : `${name} ${qualifiedTable(query)}`
}

export function qualifiedTable(query: SavedQuery & { kind: 'table' }): string {
  return `${query.tableSchema}.${query.tableName}`
}
