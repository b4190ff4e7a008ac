// The rows of the index sidebar: what its search and its switches leave of the cluster's indexes, with the
// families folded into groups.

import type { OsIndex } from '../../shared/opensearch/records'
import { groupIndices } from './index-groups'

export type IndexListRow = IndexRowData | IndexGroupRow

export interface IndexRowData {
  readonly type: 'index'
  readonly key: string
  readonly parentKey: string | null
  readonly index: OsIndex
}

export interface IndexGroupRow {
  readonly type: 'group'
  readonly key: string
  readonly parentKey: null
  readonly name: string
  readonly members: number
  readonly docs: number | null // null when the login may not count them
  readonly expanded: boolean
}

export interface IndexChoices {
  readonly filter: string
  readonly showSystem: boolean
  readonly grouped: boolean
  readonly opened: ReadonlySet<string> // keys of groups
}

export function isSystemIndex({ index }: Pick<OsIndex, 'index'>): boolean {
  return index.startsWith('.')
}

/** Returns the indexes to list, sorted by name. A search that begins with a dot also finds system indexes. */
export function visibleIndices(
  indices: readonly OsIndex[],
  { filter, showSystem }: Pick<IndexChoices, 'filter' | 'showSystem'>,
): OsIndex[] {
  const term = filter.trim().toLowerCase()
  const withSystem = showSystem || term.startsWith('.')
  return indices
    .filter((index) => withSystem || !isSystemIndex(index))
    .filter(({ index }) => index.toLowerCase().includes(term))
    .sort((a, b) => byName.compare(a.index, b.index))
}

/** While searching, every group is open. */
export function indexRows(
  indices: readonly OsIndex[],
  { filter, grouped, opened }: IndexChoices,
): IndexListRow[] {
  const rowOf = (index: OsIndex, parentKey: string | null = null): IndexRowData => ({
    type: 'index',
    key: `index:${index.index}`,
    parentKey,
    index,
  })
  if (!grouped) return indices.map((index) => rowOf(index))
  const byIndex = new Map(indices.map((index) => [index.index, index]))
  return groupIndices([...byIndex.keys()]).flatMap((entry): IndexListRow[] => {
    if (typeof entry === 'string') return [rowOf(byIndex.get(entry)!)]
    const key = `group:${entry.name}`
    const members = entry.members.map((name) => byIndex.get(name)!)
    const expanded = filter.trim() !== '' || opened.has(key)
    const isCounted = members.every(({ isNameOnly }) => !isNameOnly)
    const docs = isCounted ? members.reduce((sum, { docsCount }) => sum + docsCount, 0) : null
    const facts = { name: entry.name, members: members.length, docs, expanded }
    return [
      { type: 'group', key, parentKey: null, ...facts },
      ...(expanded ? members.map((member) => rowOf(member, key)) : []),
    ]
  })
}

/** A pattern that finds what the list shows, for a search in all of it. Index names are in lower case. */
export function searchPattern(filter: string, found: number): string | undefined {
  const term = filter.trim().toLowerCase()
  return term !== '' && found > 1 ? `*${term}*` : undefined
}

const byName = new Intl.Collator()
