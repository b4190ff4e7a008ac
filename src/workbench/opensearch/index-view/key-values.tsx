/*
 * Turns nested settings into a sorted list of dotted names with text values, and supplies the
 * columns to show them. The nesting is walked recursively, each level passing its name on as a
 * prefix.
 */
import { isRecord } from '../../../shared/is-record'
import type { DataTableColumn } from '../../ui/data-table'

export interface KeyValue {
  readonly key: string
  readonly value: string
}

export const KEY_VALUE_COLUMNS: readonly DataTableColumn<KeyValue>[] = [
  { key: 'k', label: 'Setting', width: 340, render: ({ key }) => key, titleOf: ({ key }) => key },
  { key: 'v', label: 'Value', render: ({ value }) => value, titleOf: ({ value }) => value },
]

/** Lists settings that are nested in each other by their dotted names. */
export function flatSettings(settings: unknown): readonly KeyValue[] {
  return leavesOf(settings, '').sort((a, b) => byKey.compare(a.key, b.key))
}

function leavesOf(group: unknown, parent: string): KeyValue[] {
  // Anything but an object counts as empty, so absent settings give no rows.
  return Object.entries(isRecord(group) ? group : {}).flatMap(([name, value]) => {
    const key = parent + name
    if (isRecord(value)) return leavesOf(value, `${key}.`)
    // {"index":{"blocks":{"write":true}}} gives the key index.blocks.write with the text true.
    // Strings are kept without the quotes JSON would add.
    return { key, value: typeof value === 'string' ? value : JSON.stringify(value) }
  })
}

const byKey = new Intl.Collator()
