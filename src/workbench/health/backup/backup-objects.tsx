// The choice of what a backup holds: the whole database, some schemas or some tables.

import { useState } from 'react'
import type { BackupRequest } from '../../../shared/admin/admin-jobs'
import { toggled } from '../../base/toggled'
import { freshSchema } from '../../structure/fresh-schema'
import { useSession } from '../../store/use-session'
import { CheckLine } from '../../ui/check-line'
import { Input } from '../../ui/input'
import { Segmented } from '../../ui/segmented'
import { isSystemSchema } from '../../../shared/schema/is-system-schema'
import { relationKey } from '../../../shared/schema/relation-key'
import { offeredTables, tablesToDump } from './backup-tables'
import { ControlsRow } from './controls-row'

/**
 * Limits the rows drawn, not the choice: of 1,200 matching tables the first 500 appear, and the
 * filter brings up the others.
 */
const MOST_SHOWN = 500

type Scope = 'all' | 'schemas' | 'tables'

/**
 * Keeps the scope and both sets of picks apart, so switching from tables to schemas and back finds
 * the tables still ticked. Only request decides which set counts, and it sends at most one of the
 * two lists filled.
 */
export function useBackupObjects() {
  const [scope, setScope] = useState<Scope>('all')
  const [schemas, setSchemas] = useState<ReadonlySet<string>>(new Set())
  const [tables, setTables] = useState<ReadonlySet<string>>(new Set())
  return {
    scope,
    setScope,
    schemas,
    tables,
    toggleSchema: (name: string) => setSchemas(toggled(schemas, name)),
    toggleTable: (key: string) => setTables(toggled(tables, key)),
    /** Reads the schema first, or the partitions that a table got since would be missing. */
    async request(): Promise<Pick<BackupRequest, 'schemas' | 'tables'>> {
      // Both lists empty stands for the whole database. Schemas are sent by name alone, so only
      // tables need the fresh schema.
      if (scope !== 'tables')
        return { schemas: scope === 'schemas' ? [...schemas] : [], tables: [] }
      // The picks are relation keys; tablesToDump turns them into tables and adds the partitions
      // of each picked table, at all levels.
      return { schemas: [], tables: tablesToDump((await freshSchema()).tables, tables) }
    },
  }
}
type BackupObjectsChoice = ReturnType<typeof useBackupObjects>

/** Whether the user must still pick a schema or table. Without any, pg_dump would back up everything. */
export function isObjectMissing({ scope, schemas, tables }: BackupObjectsChoice): boolean {
  // Only the set of the current scope counts: with two schemas ticked but the scope on tables and
  // none picked, an object is still missing.
  return scope !== 'all' && (scope === 'schemas' ? schemas : tables).size === 0
}

/**
 * Shows the scope switch and the list that belongs to it. The lists read the schema of the
 * session, so for another database they are hidden and a hint is given instead; the picks stay in
 * the hook and apply again on return.
 */
export function BackupObjects({
  objects,
  isConnected,
}: {
  objects: BackupObjectsChoice
  isConnected: boolean
}) {
  const { scope, setScope } = objects
  const hint = 'Choose the connected database to pick individual schemas or tables.'
  return (
    <ControlsRow label="Objects" hint={!isConnected && hint}>
      <Segmented
        variant="track"
        ariaLabel="Objects to back up"
        className="self-start"
        value={scope}
        onChange={setScope}
        options={[
          { value: 'all', label: 'Everything' },
          { value: 'schemas', label: 'Schemas' },
          { value: 'tables', label: 'Tables' },
        ]}
      />
      {isConnected && scope === 'schemas' && <SchemaList {...objects} />}
      {isConnected && scope === 'tables' && <TableList {...objects} />}
    </ControlsRow>
  )
}

function SchemaList({ schemas, toggleSchema }: BackupObjectsChoice) {
  // While the session has no schema yet, the list is empty and says that nothing matches.
  const all = useSession((session) => session.schema?.schemas) ?? []
  const offered = all.filter(({ name }) => !isSystemSchema(name))
  const items = offered.map(({ name }) => ({ key: name, label: name }))
  return <FilteredList what="schemas" items={items} chosen={schemas} onToggle={toggleSchema} />
}

function TableList({ tables, toggleTable }: BackupObjectsChoice) {
  const all = useSession((session) => session.schema?.tables) ?? []
  // Partitions are not offered, since they come along with their parent. The key is what gets
  // stored as picked; the label serves only for display and for the filter.
  const items = offeredTables(all).map((table) => ({
    key: relationKey(table),
    label: `${table.schema}.${table.name}`,
  }))
  return <FilteredList what="tables" items={items} chosen={tables} onToggle={toggleTable} />
}

function FilteredList({
  what,
  items,
  chosen,
  onToggle,
}: {
  what: string
  items: readonly { readonly key: string; readonly label: string }[]
  chosen: ReadonlySet<string>
  onToggle: (key: string) => void
}) {
  const [filter, setFilter] = useState('')
  const wanted = filter.toLowerCase()
  // Ignores case, and an empty filter matches everything. Filtering changes just what is shown: a
  // ticked item that no longer matches stays picked.
  const matching = items.filter(({ label }) => label.toLowerCase().includes(wanted))
  return (
    <>
      <Input
        aria-label={`Filter ${what}`}
        placeholder={`Filter ${what}`}
        value={filter}
        onChange={({ target }) => setFilter(target.value)}
      />
      <div className="flex max-h-40 flex-col gap-1 overflow-y-auto rounded-sm bg-control px-2.5 py-2">
        {matching.slice(0, MOST_SHOWN).map(({ key, label }) => (
          <CheckLine
            key={key}
            label={label}
            checked={chosen.has(key)}
            onChange={() => onToggle(key)}
          />
        ))}
        {matching.length === 0 && <span className="text-12 text-fg-2">No {what} match.</span>}
      </div>
    </>
  )
}
