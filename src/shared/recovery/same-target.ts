// Do two connections lead to the same database? A connection that was edited keeps its id, so the id alone
// does not say.

import type { SnapshotTarget } from './recovery-journal'

export function sameTarget(one: SnapshotTarget, other: SnapshotTarget): boolean {
  const fields = ['engine', 'host', 'port', 'database', 'user'] as const
  return fields.every((field) => one[field] === other[field])
}
