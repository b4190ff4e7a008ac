// What the session knows of the connected OpenSearch cluster.

import type { OsOverview } from '../../../shared/opensearch/records'

export interface OpenSearchSlice {
  osOverview: OsOverview | null
  osOverviewAt: number | null // when it was read
  osLoading: boolean
  osOverviewError: string | null // why the last reading failed; the overview before it stays
  osNewIndexOpen: boolean
  osDeleteIndexName: string | null // the index whose deletion dialog is open
  activeOsIndex: string | null // the index or pattern opened last

  refreshOsOverview(): Promise<void>
  openOsIndex(index: string): void
  openOsSearch(index: string): void
  openOsNewIndex(): void
  closeOsNewIndex(): void
  requestOsDeleteIndex(index: string | null): void
  openOsSql(): void
  openOsConsole(): void
}
