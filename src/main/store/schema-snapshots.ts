// Named copies of schemas, to compare with later ones. Only the newest are kept.

import { randomUUID } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import { SchemaInfo } from '../../shared/schema/schema-info'
import type { SchemaSnapshotMeta } from '../../shared/schema/schema-snapshot'
import type { SettingsRows } from './settings-rows'
import type { SchemaSnapshots } from './store'

const MAX_SCHEMA_SNAPSHOTS = 50

const INSERT = `INSERT OR IGNORE INTO schema_snapshots
    (id, connection_id, connection_name, name, schema_json, created_at)
  VALUES (:id, :connectionId, :connectionName, :name, :schemaJson, :createdAt)`

export function createSchemaSnapshots(database: Database): SchemaSnapshots {
  const insert = database.prepare(INSERT)
  const trim = database.prepare(
    `DELETE FROM schema_snapshots WHERE rowid IN
       (SELECT rowid FROM schema_snapshots ORDER BY created_at DESC, rowid DESC
        LIMIT -1 OFFSET ${MAX_SCHEMA_SNAPSHOTS})`,
  )
  return {
    listSchemaSnapshots: () =>
      database
        .prepare<[], SchemaSnapshotMeta>(
          `SELECT id, connection_id AS connectionId, connection_name AS connectionName, name,
                  created_at AS createdAt
           FROM schema_snapshots ORDER BY created_at DESC, rowid DESC`,
        )
        .all(),
    getSchemaSnapshot: (id) => {
      const row = database
        .prepare<[string], { json: string }>(
          'SELECT schema_json AS json FROM schema_snapshots WHERE id = ?',
        )
        .get(id)
      return row ? readSchema(row.json) : null
    },
    saveSchemaSnapshot: ({ schema, connectionId, connectionName, name }) => {
      const id = randomUUID()
      const meta = { id, connectionId, connectionName, name, createdAt: Date.now() }
      database.transaction(() => {
        insert.run({ ...meta, schemaJson: JSON.stringify(schema) })
        trim.run()
      })()
      return meta
    },
    deleteSchemaSnapshot: (id) => {
      database.prepare('DELETE FROM schema_snapshots WHERE id = ?').run(id)
    },
  }
}

/** Moves the snapshots that earlier versions kept in one settings row. Returns how many were moved. */
export function migrateSettingsSnapshots(database: Database, rows: SettingsRows): number {
  const stored = rows.get('schemaSnapshots')
  if (!Array.isArray(stored) || stored.length === 0) return 0
  const insert = database.prepare(INSERT)
  return database.transaction(() => {
    let moved = 0
    for (const item of stored as unknown[]) {
      const { id, connectionId, connectionName, name, schema, createdAt } = Object(item)
      const valid = SchemaInfo.safeParse(schema).data
      if (!valid || typeof id !== 'string') continue
      moved += insert.run({
        id,
        connectionId: typeof connectionId === 'string' ? connectionId : null,
        connectionName: typeof connectionName === 'string' ? connectionName : 'unknown',
        name: typeof name === 'string' ? name : 'snapshot',
        schemaJson: JSON.stringify(valid),
        createdAt: typeof createdAt === 'number' ? createdAt : Date.now(),
      }).changes
    }
    rows.write({ schemaSnapshots: [] })
    return moved
  })()
}

function readSchema(json: string): SchemaInfo | null {
  try {
    return SchemaInfo.safeParse(JSON.parse(json)).data ?? null
  } catch {
    return null
  }
}
