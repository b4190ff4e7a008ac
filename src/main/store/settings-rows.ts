// The settings table as it is: one row for each key, its value as JSON. What the values mean is not
// known here.

import type { Database } from 'better-sqlite3'

export interface SettingsRows {
  /** Undefined also for a value that is not JSON. */
  get(key: string): unknown
  /** A value that is not JSON comes back as its text. The same record until a value changes. */
  all(): Readonly<Record<string, unknown>>
  /** All of them or none. */
  write(values: Readonly<Record<string, unknown>>): void
}

interface Row {
  readonly key: string
  readonly value: string
}

export function createSettingsRows(database: Database): SettingsRows {
  const selectOne = database.prepare<[string], Row>('SELECT key, value FROM settings WHERE key = ?')
  const selectAll = database.prepare<[], Row>('SELECT key, value FROM settings')
  const upsert = database.prepare(
    `INSERT INTO settings (key, value) VALUES (?, ?)
     ON CONFLICT (key) DO UPDATE SET value = excluded.value WHERE value <> excluded.value`,
  )
  // This version rises when another program changes the file, such as a user who corrects a setting by hand.
  const outsideVersion = database.prepare<[], number>('PRAGMA data_version').pluck()
  let known: { readonly version: number; readonly values: Record<string, unknown> } | undefined

  return {
    get: (key) => {
      const row = selectOne.get(key)
      return row && parsed(row.value, undefined)
    },
    all: () => {
      const version = outsideVersion.get()!
      if (known?.version === version) return known.values
      const entries = selectAll.all().map(({ key, value }) => [key, parsed(value, value)])
      const values = Object.fromEntries(entries)
      // What a transaction wrote may still be rolled back.
      if (!database.inTransaction) known = { version, values }
      return values
    },
    write: database.transaction((values: Readonly<Record<string, unknown>>) => {
      known = undefined
      for (const [key, value] of Object.entries(values)) upsert.run(key, JSON.stringify(value))
    }),
  }
}

function parsed(value: string, otherwise: unknown): unknown {
  try {
    return JSON.parse(value)
  } catch {
    return otherwise
  }
}
