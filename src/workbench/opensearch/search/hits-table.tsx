/*
 * Draws the hits of one page as a table, with _id and _score before the fields of the documents.
 * The columns are built from the tab's state and the mapping, and values pass through the masking
 * before they become text. Selecting a row stores its key in the tab, and the next render finds
 * the row again by that key. Outside the DSL view a head can be a button that changes the sort.
 */
import { ArrowDown, ArrowUp } from 'lucide-react'
import { useMemo } from 'react'
import type { OsHit } from '../../../shared/opensearch/records'
import type { OsSearchTabState } from '../../store/opensearch/os-tab-state'
import { useOsStore, useSearchTab } from '../../store/opensearch/use-os-store'
import { cn } from '../../ui/cn'
import { DataTable } from '../../ui/data-table'
import { displayValue } from '../documents/display-value'
import { useDocumentMasking, type DocumentMasking } from '../documents/document-masking'
import { sortPath, type MappingLeaf } from '../documents/mapping-leaves'
import { getPath, sourceOf } from '../documents/source-values'
import { textColumns, type TextColumn } from '../documents/text-columns'
import { cycleSort } from './change-search'
import { openHit } from './document-actions'
import { keyOfHit } from './search-pages'
import { leavesOf, shownFields } from './search-tab'

export interface HitsTableProps {
  tabId: string
  hits: readonly OsHit[]
  start: number // hits on the pages before
}

export function HitsTable({ tabId, hits, start }: HitsTableProps) {
  const { running, view, sort, mapping, asked, selected, ...choice } = useSearchTab(tabId)
  const { selectedCols, mappingError, result } = choice
  const masking = useDocumentMasking()
  // Neither running nor selected is a dependency, so a click on a row or the start of a run
  // doesn't build the columns anew.
  const columns = useMemo(() => {
    const leaves = new Map(leavesOf(mapping).map((leaf) => [leaf.path, leaf]))
    const sourceColumns = shownFields({ selectedCols, mapping, mappingError, result }).map(
      (path) => {
        // A shown field may be absent from the mapping. Its leaf is then undefined, and its title
        // is the bare path.
        const leaf = leaves.get(path)
        // The body of a DSL search comes from the editor alone and takes no notice of the tab's
        // sort, so there the heads stay plain text.
        const field = view === 'dsl' ? null : sortPath(leaf, path)
        const label =
          field === null ? path : <SortButton tabId={tabId} path={path} field={field} sort={sort} />
        return { ...sourceColumn(path, leaf, masking), label }
      },
    )
    return textColumns([...hitColumns(masking), ...sourceColumns], hits)
  }, [tabId, hits, view, sort, mapping, selectedCols, mappingError, result, masking])
  // The key outlives a change of page while an index would point at another hit. If the hit isn't
  // among these, findIndex gives -1, which is passed on as null.
  const selectedIndex = hits.findIndex((hit) => keyOfHit(hit) === selected)
  return (
    <DataTable
      ariaLabel="Search hits"
      columns={columns}
      rows={hits}
      rowKey={keyOfHit}
      asked={asked}
      rowNumberOffset={start}
      fixedWidths
      selectedIndex={selectedIndex < 0 ? null : selectedIndex}
      onSelect={(hit) => useOsStore.getState().patchSearch(tabId, { selected: keyOfHit(hit) })}
      onActivate={(hit) => openHit(tabId, hit)}
      className={cn(running && 'opacity-60')}
    />
  )
}

/** An id may be somebody's address. */
const hitColumns = (masking: DocumentMasking): readonly TextColumn<OsHit>[] => [
  {
    key: '_id',
    name: '_id',
    title: '_id — document id',
    width: 120,
    textOf: ({ id }) => String(masking.field('_id', id)),
  },
  {
    key: '_score',
    name: '_score',
    title: '_score — relevance',
    width: 72,
    align: 'right',
    // Hits sorted by a field have no score by default; null is kept apart from a score of 0, which
    // reads "0.00".
    textOf: ({ score }) => score?.toFixed(2) ?? null,
  },
]

function sourceColumn(
  path: string,
  leaf: MappingLeaf | undefined,
  masking: DocumentMasking,
): TextColumn<OsHit> {
  // The prefix keeps a document field that is itself called _id or _score from sharing a key with
  // the columns of the hit.
  return {
    key: `field ${path}`,
    name: path,
    title: leaf?.type ? `${path} — ${leaf.type}` : path,
    // Masking comes first, so displayValue formats what the masking returned and not the raw
    // value.
    textOf: (hit) => displayValue(masking.field(path, getPath(sourceOf(hit), path)), leaf?.type),
  }
}

interface SortButtonProps extends Pick<OsSearchTabState, 'sort'> {
  tabId: string
  path: string
  field: string
}

/** The head of a column. A text is sorted by its keyword sub-field. */
function SortButton({ tabId, path, field, sort }: SortButtonProps) {
  // Compares the field that is sorted by, not the path. With a field of title.keyword, the column
  // title is marked when sort.field is title.keyword.
  const dir = sort?.field === field ? sort.dir : undefined
  const Arrow = dir === 'desc' ? ArrowDown : ArrowUp
  return (
    <button
      type="button"
      title={`Sort by ${field}`}
      aria-label={dir ? `${path}, sorted ${dir === 'asc' ? 'ascending' : 'descending'}` : path}
      onClick={() => cycleSort(tabId, path)}
      className="flex max-w-full items-center gap-1 rounded-xs outline-none hover:text-accent-text focus-visible:shadow-focus"
    >
      <span className="truncate">{path}</span>
      {dir && <Arrow className="size-3 text-accent-text" />}
    </button>
  )
}
