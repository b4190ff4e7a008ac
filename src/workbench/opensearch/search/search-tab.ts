// What a search tab is about: its index and its fields, and the query that the user has put together.

import type { OsMappingNode } from '../../../shared/opensearch/records'
import { DEFAULT_BODY } from '../../store/session/default-search-body'
import type { OsQueryEntry } from '../../store/stored/os-library'
import type { OsSearchTabState } from '../../store/opensearch/os-tab-state'
import type { WorkbenchTab } from '../../store/session/workbench-tab'
import { useSession } from '../../store/use-session'
import {
  DEFAULT_COLUMNS,
  mappingLeafFields,
  pickDefaultColumns,
  type MappingLeaf,
} from '../documents/mapping-leaves'
import { buildDiscoverBody } from './discover-body'

/** Returns the tab; undefined once it is closed. */
export function tabOf(tabId: string): WorkbenchTab | undefined {
  return useSession.getState().tabs.find(({ id }) => id === tabId)
}

/** Returns the fields that hold values, as the same list for the same mapping; none before the mapping is read. */
export function leavesOf(mapping: OsMappingNode | null): readonly MappingLeaf[] {
  if (!mapping) return NO_LEAVES
  const leaves = leavesOfMappings.get(mapping) ?? mappingLeafFields(mapping.children)
  leavesOfMappings.set(mapping, leaves)
  return leaves
}

const NO_LEAVES: readonly MappingLeaf[] = []
const leavesOfMappings = new WeakMap<OsMappingNode, readonly MappingLeaf[]>()

type ColumnChoice = Pick<OsSearchTabState, 'selectedCols' | 'mapping' | 'mappingError' | 'result'>

/** A login that may not read the mapping sees the fields that the hits have. */
export function shownFields({
  selectedCols,
  mapping,
  mappingError,
  result,
}: ColumnChoice): readonly string[] {
  if (selectedCols) return selectedCols
  if (!mapping && mappingError !== null) return result?.fields.slice(0, DEFAULT_COLUMNS) ?? []
  return pickDefaultColumns(leavesOf(mapping))
}

/** The field that time ranges are about. */
export function timeFieldOf(leaves: readonly MappingLeaf[]): string | undefined {
  return leaves.find(({ type }) => type === 'date' || type === 'date_nanos')?.path
}

/** What the query text, the sort and the time range search for, as a body that can be read and changed. */
export function discoverBody({ osQueryString = '' }: WorkbenchTab, state: OsSearchTabState) {
  const timeField = timeFieldOf(leavesOf(state.mapping))
  return buildDiscoverBody({ ...state, queryString: osQueryString, timeField })
}

/** The tab's query as the library keeps it. */
export function queryEntry(tab: WorkbenchTab, view: OsSearchTabState['view']): OsQueryEntry {
  const { osIndex: index, osBody = DEFAULT_BODY, osQueryString = '' } = tab
  return view === 'dsl'
    ? { kind: 'dsl', text: osBody, index }
    : { kind: 'query', text: osQueryString, index }
}
