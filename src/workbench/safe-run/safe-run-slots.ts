// A place for what another subject has to say about a statement that failed. An empty place draws nothing.

import type { ComponentType } from 'react'

export interface SafeRunSlots {
  /** What the migration linter finds in the statements, and the locks that they take. */
  MigrationCheckPanel?: ComponentType<{ sql: string }>
}

export const safeRunSlots: SafeRunSlots = {}
