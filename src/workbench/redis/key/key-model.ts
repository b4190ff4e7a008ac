// How is a key of each type laid out, and which change removes an element?

import type {
  RedisCell,
  RedisKeyValue,
  RedisTooLargeValue,
  RedisValues,
  RedisValueType,
} from '../../../shared/redis/records'
import { streamIdTime } from '../time-texts'
import { isEditableCell } from './cell-text'
import type { ValueOp } from './use-careful-write'

const MAX_STREAM_FIELD_COLUMNS = 24

export const TYPE_LABEL: Readonly<Record<RedisValueType, string>> = {
  string: 'string',
  list: 'list',
  set: 'set',
  zset: 'sorted set',
  hash: 'hash',
  stream: 'stream',
  json: 'json',
  none: 'none',
  unknown: 'unknown',
}

export type KeyViewModel =
  | { readonly kind: 'string'; readonly cell: RedisCell }
  | { readonly kind: 'large'; readonly stub: RedisTooLargeValue }
  | TableModel
  | { readonly kind: 'json'; readonly text: string } // as it is stored
  | { readonly kind: 'error'; readonly message: string }
  | { readonly kind: 'empty' }
  | { readonly kind: 'unsupported'; readonly typeName: string }

export interface TableModel {
  readonly kind: 'table'
  readonly columns: readonly KeyViewColumn[]
  readonly rows: readonly KeyRow[]
  readonly total: number // of the whole key, whatever the filter finds
  readonly rowNumbers: boolean
  readonly noun: string // of one element
  readonly removeOp: (row: KeyRow) => ValueOp | undefined
  readonly editable?: (row: KeyRow) => boolean // absent where elements cannot be changed
}

/** The cells of one element, in the order of the columns. */
export type KeyRow = readonly RedisCell[]

export interface KeyViewColumn {
  readonly name: string
  readonly typeName: string
  readonly align?: 'right'
  readonly width?: number // without one, the column takes the rest
  readonly sans?: true
}

/** Builds what the view of a key shows. `items` are the elements of all pages so far. */
export function buildModel(
  { type, typeName, value }: RedisKeyValue,
  items: readonly unknown[],
  key: string,
): KeyViewModel {
  const total = (value as { total?: number } | null)?.total ?? 0
  const table = (rest: Omit<TableModel, 'kind' | 'total'>): TableModel => ({
    kind: 'table',
    total,
    ...rest,
  })
  switch (type) {
    case 'string': {
      const stored = value as RedisValues['string']
      return isTooLarge(stored)
        ? { kind: 'large', stub: stored }
        : { kind: 'string', cell: stored ?? '' }
    }
    case 'json': {
      const stored = value as RedisValues['json']
      if (typeof stored === 'string') return { kind: 'json', text: stored }
      if (stored === null) return { kind: 'json', text: 'null' }
      return isTooLarge(stored)
        ? { kind: 'large', stub: stored }
        : { kind: 'error', message: stored.error }
    }
    case 'list':
      return table(listTable(items as ItemsOf<'list'>, key))
    case 'set':
      return table(setTable(items as ItemsOf<'set'>, key))
    case 'zset':
      return table(sortedSetTable(items as ItemsOf<'zset'>, key))
    case 'hash':
      return table(hashTable(items as ItemsOf<'hash'>, key))
    case 'stream': {
      const { error } = value as { error?: string }
      return error === undefined
        ? table(streamTable(items as StreamEntry[], key))
        : { kind: 'error', message: error }
    }
    case 'none':
      return { kind: 'empty' }
    case 'unknown':
      return { kind: 'unsupported', typeName: typeName ?? 'unknown' }
  }
}

/** Returns the name by which masking decides whether a value is sensitive. Each field of a hash has its own. */
export function valueName({ columns, noun }: TableModel, row: KeyRow, index: number): string {
  const field = noun === 'field' && index === 1 ? row[0] : undefined
  return typeof field === 'string' ? field : (columns[index]?.name ?? '')
}

/** The elements of one page; none for a value that is no collection. */
export function pageItems({ value }: RedisKeyValue): readonly unknown[] {
  return (value as { items?: unknown[] } | null)?.items ?? []
}

type ItemsOf<Type extends 'list' | 'set' | 'zset' | 'hash'> = RedisValues[Type]['items']
type StreamEntry = Extract<RedisValues['stream'], { items: unknown }>['items'][number]
type TableParts = Omit<TableModel, 'kind' | 'total'>

function isTooLarge(value: unknown): value is RedisTooLargeValue {
  return typeof value === 'object' && value !== null && 'sizeBytes' in value
}

/** Lays out a list. The server removes an element by its value, and takes the first one that is equal. */
function listTable(items: ItemsOf<'list'>, key: string): TableParts {
  return {
    columns: [
      { name: 'index', typeName: 'list index', align: 'right', width: 72 },
      { name: 'value', typeName: 'list element' },
    ],
    rows: items.map((cell, index) => [String(index), cell]),
    rowNumbers: false,
    noun: 'element',
    removeOp: ([, value]) =>
      isEditableCell(value) ? { kind: 'listRem', key, value, count: 1 } : undefined,
    editable: ([, value]) => isEditableCell(value),
  }
}

function setTable(items: ItemsOf<'set'>, key: string): TableParts {
  return {
    columns: [{ name: 'member', typeName: 'set member' }],
    rows: items.map((cell) => [cell]),
    rowNumbers: true,
    noun: 'member',
    removeOp: ([member]) => (isEditableCell(member) ? { kind: 'setRem', key, member } : undefined),
    editable: ([member]) => isEditableCell(member),
  }
}

function sortedSetTable(items: ItemsOf<'zset'>, key: string): TableParts {
  return {
    columns: [
      { name: 'member', typeName: 'zset member' },
      { name: 'score', typeName: 'score', align: 'right', width: 140 },
    ],
    rows: items,
    rowNumbers: true,
    noun: 'member',
    removeOp: ([member, score]) =>
      isEditableCell(member)
        ? { kind: 'zsetRem', key, member, ...(isEditableCell(score) && { was: score }) }
        : undefined,
    editable: ([member]) => isEditableCell(member),
  }
}

function hashTable(items: ItemsOf<'hash'>, key: string): TableParts {
  return {
    columns: [
      { name: 'field', typeName: 'hash field', width: 220 },
      { name: 'value', typeName: 'hash value' },
    ],
    rows: items,
    rowNumbers: true,
    noun: 'field',
    removeOp: ([field, value]) =>
      isEditableCell(field)
        ? { kind: 'hashDel', key, field, ...(isEditableCell(value) && { was: value }) }
        : undefined,
    editable: (row) => row.every(isEditableCell),
  }
}

/** Lays out a stream, with a column for each field name, in the order in which they first occur. */
function streamTable(entries: readonly StreamEntry[], key: string): TableParts {
  const names = new Set<string>()
  for (const { fields } of entries) {
    for (const [name] of fields) if (names.size < MAX_STREAM_FIELD_COLUMNS) names.add(name)
  }
  const fieldNames = [...names]
  return {
    columns: [
      { name: 'id', typeName: 'stream entry id', width: 170 },
      { name: 'time', typeName: 'entry time', width: 190, sans: true },
      ...fieldNames.map((name) => ({ name, typeName: 'stream field' })),
    ],
    rows: entries.map(({ id, fields }) => {
      const byName = new Map(fields)
      return [id, streamIdTime(id), ...fieldNames.map((name) => byName.get(name) ?? null)]
    }),
    rowNumbers: true,
    noun: 'entry',
    removeOp: ([id]) => ({ kind: 'streamDel', key, ids: [id as string] }),
  }
}
