import type { SavedQuery } from '../../../shared/settings/saved-query'
import { savedQueryFolders } from '../../store/saved-query'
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

function searchedText(query: SavedQuery): string {
  const { name } = query
  return query.kind === 'sql' ? `${name} ${query.sql}` : `${name} ${qualifiedTable(query)}`
}

export function qualifiedTable(query: SavedQuery & { kind: 'table' }): string {
  return `${query.tableSchema}.${query.tableName}`
}
