// The structure of a table on the engines that have no structure editor: what the schema says of it, and
// the few changes that are the same everywhere.

import { useEffect, useState } from 'react'
import { engineCaps } from '../../shared/engines/engine-caps'
import type { SchemaColumn, SchemaInfo, SchemaTable } from '../../shared/schema/schema-info'
import { useActiveTabSelect } from '../store/panes/use-active-tab'
import { useSession } from '../store/use-session'
import { Button } from '../ui/button'
import { DataTable, type DataTableColumn } from '../ui/data-table'
import { Pill } from '../ui/pill'
import { SectionHeading } from '../ui/section-heading'
import { Strip } from '../ui/strip'
import { ChangePanel, type Renaming } from './change-panel'
import { ProfileSection } from './profile-section'

/**
 * Shows the active table tab's columns, foreign keys, indexes and triggers, and lets the user
 * rename where that is allowed. The session's schema is the one source: an effect asks for the
 * columns, partsOf picks out what belongs to this table, and the sections draw it. `renaming` is
 * the state shared by the rename buttons and ChangePanel: a button sets it, and the panel receives
 * it together with its setter.
 */
export function SimpleStructureView() {
  const tab = useActiveTabSelect((tab) => ({
    id: tab?.id ?? '',
    isTable: tab?.kind === 'table',
    schema: tab?.tableSchema ?? '',
    name: tab?.tableName ?? '',
  }))
  if (!tab.isTable) return null
  // Another table gets a new key and so a fresh Structure, without the renaming begun on the last
  // one. JSON keeps the two names apart where plain joining would not: "a.b" with "c" and "a" with
  // "b.c" give different keys.
  return <Structure key={JSON.stringify([tab.schema, tab.name])} {...tab} />
}

interface ShownTable {
  readonly id: string // of its tab
  readonly schema: string
  readonly name: string
}

/**
 * SimpleStructureView returns early for other tabs, which it could not do ahead of these hooks, as
 * React needs the same hooks in the same order on every render.
 */
function Structure({ id, schema, name }: ShownTable) {
  const structure = useSession((session) => session.schema)
  const caps = useSession((session) => engineCaps(session.activeConfig?.engine))
  const isReadOnly = useSession((session) => session.activeConfig?.readOnly === true)
  const [renaming, setRenaming] = useState<Renaming | null>(null)
  useEffect(() => {
    // The promise is dropped because the render reads the columns from the session's schema and
    // not from this call. Until they are there, the table shows its empty text.
    void useSession.getState().ensureSchemaColumns(schema)
  }, [schema])

  const { relation, columns, foreignKeys, indexes, triggers } = partsOf(structure, schema, name)
  // A relation that is not found, as when the schema is still null, counts as unchangeable, and so
  // does any kind other than a table. This one flag governs the rename pill, the rename column and
  // the panel, so they appear and go together.
  const canChange = caps.rowEdits && !isReadOnly && relation?.kind === 'table'
  // Both fields start as the present name. Renaming the table itself sets only `to`, without a
  // `from`.
  const renameColumn = (column: string) => setRenaming({ from: column, to: column })
  return (
    <div
      tabIndex={-1}
      data-work=""
      className="flex min-h-0 flex-1 flex-col bg-background outline-none"
    >
      <Strip className="gap-2">
        <h2 className="truncate font-mono font-semibold">{name}</h2>
        {canChange && (
          <Pill className="ml-auto" onClick={() => setRenaming({ to: name })}>
            Rename table
          </Pill>
        )}
      </Strip>
      <div className="flex min-h-0 flex-1 flex-col overflow-auto">
        <Details details={relation?.details ?? []} />
        <DataTable
          ariaLabel="Columns"
          className="flex-none overflow-visible"
          rowNumbers={false}
          columns={canChange ? [...columnFields, renameField(renameColumn)] : columnFields}
          rows={columns}
          rowKey={(column) => column.name}
          empty="No columns to show"
        />
        {caps.columnProfile && <ProfileSection tabId={id} schema={schema} table={name} />}
        <Lines
          title="Foreign keys"
          lines={foreignKeys.map(({ column, refTable, refColumn, onDelete }) => ({
            text: `${column} → ${refTable}(${refColumn})`,
            note: onDelete && `on delete ${onDelete.toLowerCase()}`,
          }))}
        />
        <Lines
          title="Indexes"
          lines={indexes.map(({ name, unique, primary }) => ({
            text: name,
            note: [unique && '(unique)', primary && '(primary)'].filter(Boolean).join(' '),
          }))}
        />
        <Lines title="Triggers" lines={triggers.map(({ name }) => ({ text: name }))} />
      </div>
      {canChange && (
        <ChangePanel
          tabId={id}
          schema={schema}
          table={name}
          renaming={renaming}
          onRenaming={setRenaming}
        />
      )}
    </div>
  )
}

function partsOf(structure: SchemaInfo | null, schema: string, table: string) {
  // The default covers a schema that is null or lacks this list, so callers always get an array.
  // Both schema and table must match, since two schemas can each have a table of the same name.
  const ofTable = <Part extends { schema: string; table: string }>(parts: Part[] = []) =>
    parts.filter((part) => part.schema === schema && part.table === table)
  // The columns are sorted in place, which is harmless only because filter has already made a new
  // array. Sorting the session's own list would change shared state during a render.
  return {
    relation: structure?.tables.find((one) => one.schema === schema && one.name === table),
    columns: ofTable(structure?.columns).sort((one, other) => one.ordinal - other.ordinal),
    foreignKeys: ofTable(structure?.foreignKeys),
    indexes: ofTable(structure?.indexes),
    triggers: ofTable(structure?.triggers),
  }
}

const columnFields: readonly DataTableColumn<SchemaColumn>[] = [
  { key: 'name', label: 'Column', width: 160, render: (column) => column.name },
  { key: 'type', label: 'Type', width: 120, render: (column) => column.dataType },
  {
    key: 'null',
    label: 'Null',
    width: 48,
    sans: true,
    render: (column) => (column.isNullable ? 'yes' : 'no'),
  },
  {
    key: 'default',
    label: 'Default',
    width: 120,
    // A column without a default gives an empty cell, while an expression such as 0 or '' is shown
    // as its text.
    render: (column) => column.defaultExpr ?? '',
    titleOf: (column) => column.defaultExpr ?? undefined,
  },
  {
    key: 'key',
    label: 'Key',
    width: 48,
    sans: true,
    // In a primary key of several columns, each of them is marked.
    render: (column) => (column.isPrimaryKey ? 'PK' : ''),
  },
]

/**
 * Kept apart from columnFields because it needs the callback of one Structure, while those fields
 * are the same for every table.
 */
function renameField(rename: (column: string) => void): DataTableColumn<SchemaColumn> {
  return {
    key: 'rename',
    label: '',
    width: 72,
    sans: true,
    // Each row shows the same word, so the label adds the column's name to tell the buttons apart
    // for screen readers.
    render: ({ name }) => (
      <Button
        type="button"
        variant="link"
        className="text-12"
        aria-label={`rename ${name}`}
        onClick={() => rename(name)}
      >
        rename
      </Button>
    ),
  }
}

/**
 * The labels serve as React keys, so they must differ within one relation.
 */
function Details({ details }: { details: NonNullable<SchemaTable['details']> }) {
  if (details.length === 0) return null
  return (
    <dl className="grid shrink-0 grid-cols-[max-content_1fr] gap-x-4 gap-y-1 border-b border-line px-2 py-3 text-12">
      {details.map(({ label, value }) => (
        <div key={label} className="contents">
          <dt className="text-fg-2">{label}</dt>
          <dd className="min-w-0 font-mono wrap-anywhere select-text">{value}</dd>
        </div>
      ))}
    </dl>
  )
}

interface Line {
  readonly text: string
  /**
   * Undefined and an empty text both mean no note. An index that is neither unique nor primary
   * gives the empty text, one that is both gives "(unique) (primary)".
   */
  readonly note?: string | undefined
}

/**
 * Without lines the heading goes as well. The position is the key because two lines can read the
 * same, and the items hold no state that could end up at the wrong line.
 */
function Lines({ title, lines }: { title: string; lines: readonly Line[] }) {
  if (lines.length === 0) return null
  return (
    <section className="shrink-0 px-2 pt-3">
      <SectionHeading>{title}</SectionHeading>
      <ul>
        {lines.map(({ text, note }, index) => (
          <li key={index} className="py-0.5 font-mono text-12 wrap-anywhere select-text">
            {text} {note && <span className="text-fg-2">{note}</span>}
          </li>
        ))}
      </ul>
    </section>
  )
}
