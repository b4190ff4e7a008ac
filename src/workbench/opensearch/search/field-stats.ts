// What the field list knows of an index: its fields, and how often their values occur in what was searched.

import { ipc } from '../../base/ipc'
import { searchTab, useOsStore } from '../../store/opensearch/use-os-store'
import { errMessage } from '../err-message'
import { queryOfBody } from './search-pages'
import { leavesOf, shownFields, tabOf } from './search-tab'

const FIRST_FIELDS = 10
const MOST_FIELDS = 20

/** Reads the fields of the tab's index. Those that were read before stay until the new ones are there. */
export async function loadMapping(tabId: string): Promise<void> {
  const index = tabOf(tabId)?.osIndex
  if (!index) return
  const { patchSearch } = useOsStore.getState()
  try {
    const mapping = await ipc.os.mapping(index)
    if (!tabOf(tabId)) return
    patchSearch(tabId, { mapping, mappingError: null })
    if (searchTab(tabId).fieldStats.size === 0) await countFields(tabId, firstLeaves(tabId))
  } catch (error) {
    if (tabOf(tabId)) patchSearch(tabId, { mappingError: errMessage(error) })
  }
}

/** Counts the values of the fields that are in sight after a search. */
export function countFieldsOf(tabId: string): Promise<void> {
  const fields = new Set([...shownFields(searchTab(tabId)), ...firstLeaves(tabId)])
  return countFields(tabId, [...fields].slice(0, MOST_FIELDS))
}

export function countField(tabId: string, path: string): void {
  if (!searchTab(tabId).fieldStats.has(path)) void countFields(tabId, [path])
}

/** Counts the values of these fields in what the last search matched. Answers for an earlier search are dropped. */
async function countFields(tabId: string, fields: readonly string[]): Promise<void> {
  const index = tabOf(tabId)?.osIndex
  if (!index || fields.length === 0) return
  const { baseBody, statsKey, mapping } = searchTab(tabId)
  const { patchSearch } = useOsStore.getState()
  const query = baseBody === null ? undefined : queryOfBody(baseBody)
  patchSearch(tabId, { statsLoads: searchTab(tabId).statsLoads + 1 })
  const stats = await ipc.os
    .fieldStats({ index, fields: [...fields], ...(query !== undefined && { query }) })
    .catch((error: unknown) => {
      const leaves = leavesOf(mapping)
      return fields.map((field) => ({
        field,
        type: leaves.find(({ path }) => path === field)?.type ?? null,
        cardinality: null,
        topValues: [],
        isTime: false,
        error: errMessage(error),
      }))
    })
  if (!tabOf(tabId)) return
  const now = searchTab(tabId)
  const known = new Map([...now.fieldStats, ...stats.map((field) => [field.field, field] as const)])
  patchSearch(tabId, {
    statsLoads: now.statsLoads - 1,
    ...(now.statsKey === statsKey && { fieldStats: known }),
  })
}

function firstLeaves(tabId: string): string[] {
  const leaves = leavesOf(searchTab(tabId).mapping)
  return leaves.slice(0, FIRST_FIELDS).map(({ path }) => path)
}
