// The types by which the listed keys can be narrowed, named as SCAN knows them.

export const TYPE_FILTERS: readonly { label: string; type: string | null }[] = [
  { label: 'All types', type: null },
  { label: 'Strings', type: 'string' },
  { label: 'Hashes', type: 'hash' },
  { label: 'Lists', type: 'list' },
  { label: 'Sets', type: 'set' },
  { label: 'Sorted sets', type: 'zset' },
  { label: 'Streams', type: 'stream' },
  { label: 'JSON', type: 'ReJSON-RL' },
]

export function typeFilterLabel(type: string): string {
  return TYPE_FILTERS.find((filter) => filter.type === type)?.label ?? type
}
