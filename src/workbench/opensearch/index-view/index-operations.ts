// What can be done to a whole index from its menu.

export interface IndexOperation {
  readonly label: string // "…" ends one that asks for the index's name first
  readonly method: 'POST' | 'PUT'
  readonly path: string // below the index
  /**
   * JSON text, sent only by the operations that change settings; the others say all they need in
   * the path.
   */
  readonly body?: string
  /**
   * In the list below, the entries with this flag are the same ones whose label ends in "…". A new
   * entry should keep the two in step.
   */
  readonly destructive?: boolean
  readonly description: string
}

/**
 * Each entry is plain data, so adding an operation means adding a record. The last two write the
 * same setting: true blocks writes, and null removes the setting so that its default applies
 * again, which differs from storing false.
 */
export const INDEX_OPERATIONS: readonly IndexOperation[] = [
  {
    label: 'Refresh',
    method: 'POST',
    path: '_refresh',
    description: 'Make recent writes searchable.',
  },
  {
    label: 'Flush',
    method: 'POST',
    path: '_flush',
    description: 'Flush the translog to disk.',
  },
  {
    label: 'Clear cache',
    method: 'POST',
    path: '_cache/clear',
    description: 'Clear the query, request and field data caches.',
  },
  {
    label: 'Force merge to 1 segment…',
    method: 'POST',
    destructive: true,
    path: '_forcemerge?max_num_segments=1',
    description: 'Heavy I/O: merges every shard down to one segment. Only for read-only indices.',
  },
  {
    label: 'Close index…',
    method: 'POST',
    path: '_close',
    destructive: true,
    description: 'A closed index cannot be read or written until it is opened again.',
  },
  {
    label: 'Open index',
    method: 'POST',
    path: '_open',
    description: 'Re-open a closed index.',
  },
  {
    label: 'Block writes',
    method: 'PUT',
    path: '_settings',
    body: '{"index.blocks.write": true}',
    description: 'Set index.blocks.write = true.',
  },
  {
    label: 'Allow writes',
    method: 'PUT',
    path: '_settings',
    body: '{"index.blocks.write": null}',
    description: 'Remove index.blocks.write.',
  },
]
