// Queries that are saved under a name.

export interface SavedQueriesSlice {
  saveCurrentTab(name: string): Promise<void>
  updateSavedQueryFromTab(id: string): Promise<void>
  updateSavedQuery(
    id: string,
    patch: { name?: string; folder?: string | null; favorite?: boolean },
  ): Promise<void>
  /** False when it was not stored. */
  saveSqlAsQuery(name: string, sql: string): Promise<boolean>
  deleteSavedQuery(id: string): Promise<void>
  openSavedQuery(id: string): void
}
