// Which saved connections belong together? Groups are free text, so case and blanks around do not count.

import type { ConnectionConfig } from '../../shared/connections/connection-config'

export interface ConnectionGroup {
  readonly group: string | null // null for connections without one
  readonly items: readonly ConnectionConfig[]
}

/** Those without a group first, then the groups by name. Each keeps the order of the list. */
export function groupConnections(list: readonly ConnectionConfig[]): ConnectionGroup[] {
  const ungrouped = list.filter(({ group }) => normaliseGroup(group) === null)
  const groups = existingGroups(list).map((label) => ({
    group: label,
    items: list.filter(({ group }) => keyOf(group) === keyOf(label)),
  }))
  return ungrouped.length > 0 ? [{ group: null, items: ungrouped }, ...groups] : groups
}

/** Returns the names of the groups, each as it was first written. */
export function existingGroups(list: readonly ConnectionConfig[]): string[] {
  const labels = new Map<string, string>()
  for (const { group } of list) {
    const label = normaliseGroup(group)
    if (label !== null && !labels.has(keyOf(label))) labels.set(keyOf(label), label)
  }
  return [...labels.values()].sort((a, b) => a.localeCompare(b))
}

export function normaliseGroup(name: string | null | undefined): string | null {
  return name?.trim() || null
}

function keyOf(name: string | undefined): string {
  return (normaliseGroup(name) ?? '').toLowerCase()
}
