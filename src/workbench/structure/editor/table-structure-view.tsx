// The structure of a PostgreSQL table, where it can be changed. Changes are staged, shown as SQL, and applied
// as a whole.

import { Plus, RefreshCw } from 'lucide-react'
import { useCallback, useEffect, useMemo, useState } from 'react'
import { counted } from '../../../shared/plural'
import { NO_EDITS, structureEditCount } from '../../store/structure/structure-edits'
import { useActiveTabSelect } from '../../store/panes/use-active-tab'
import { useSession } from '../../store/use-session'
import { cn } from '../../ui/cn'
import { CodeBlock } from '../../ui/code-block'
import { IconButton } from '../../ui/icon-button'
import { Loading } from '../../ui/loading'
import { Pill } from '../../ui/pill'
import { SidebarSearch } from '../../ui/sidebar-search'
import { Strip } from '../../ui/strip'
import { PgTypeDatalist } from '../inputs/type-input'
import type { TableStructure } from '../read-structure'
import { AddConstraintDialog } from './add-constraint-dialog'
import { AddIndexDialog } from './add-index-dialog'
import { ColumnsSection } from './columns-section'
import { ConstraintsSection } from './constraints-section'
import { checkOutcome } from './apply-edits'
import { columnNamesAfter } from './edit-column'
import { IndexesSection } from './indexes-section'
import { planOfEdits } from './plan-of-edits'
import { discardStructureEdits, stageEdits, type EditChange } from './stage-edits'
import { StagedPanel } from './staged-panel'
import { loadStructure, useStructureTab, type ShownTable } from './structure-tabs'

/**
 * Only a tab of kind table gets a structure. The key mounts Structure anew for each tab, so the
 * filter and an open dialog of one tab don't turn up in the next.
 */
export function TableStructureView() {
  const { isTable, ...table } = useActiveTabSelect((tab) => ({
    isTable: tab?.kind === 'table',
    id: tab?.id ?? '',
    schema: tab?.tableSchema ?? '',
    name: tab?.tableName ?? '',
  }))
  return isTable && <Structure key={table.id} table={table} />
}

function Structure({ table }: { table: ShownTable }) {
  const { id, schema, name } = table
  // This hook both starts the read and subscribes to its result. What it returns is kept per tab
  // outside the component, so the loaded structure and a running apply outlast an unmount, while
  // the local state below doesn't.
  const { loaded, isReading, apply } = useStructureTab(table)
  // Without an active connection this is false, since only an explicit readOnly counts.
  const isReadOnly = useSession((session) => session.activeConfig?.readOnly === true)
  const edits = useActiveTabSelect((tab) => tab?.structureEdits) ?? NO_EDITS
  const [filter, setFilter] = useState('')
  const [adding, setAdding] = useState<'index' | 'constraint' | null>(null)
  // Stable as long as the tab is the same. It takes a function from the old edits to the new ones,
  // so callers don't work from a list that another change has replaced.
  const stage = useCallback((change: EditChange) => stageEdits(id, change), [id])
  // Once the structure could be read, the server answers again and can be asked about a lost commit too.
  useEffect(() => {
    // A failed read doesn't get here, so an undecided apply stays undecided until a later read
    // succeeds.
    if (loaded?.state === 'loaded') void checkOutcome({ id, schema, name })
  }, [loaded, id, schema, name])

  // Undefined during the first read and after a failed one. The sections, the sizes and, through
  // canEdit, the buttons for adding all depend on it.
  const structure = loaded?.state === 'loaded' ? loaded.structure : undefined
  // What the catalog doesn't report as a table is still listed, but nothing in it can be staged.
  const canEdit = structure?.isTable === true && !isReadOnly
  const columns = structure?.columns
  // The dependency is columns and not the fallback, because the empty array is a new one at each
  // render and would defeat the memo.
  const plan = useMemo(
    () => planOfEdits(schema, name, columns ?? [], edits),
    [schema, name, columns, edits],
  )
  const count = structureEditCount(edits)
  const isApplying = apply?.state === 'running'
  const isUndecided = apply?.state === 'undecided'
  // The three sections share these props and stage through the same function, so all their changes
  // land in one set of edits and one plan.
  const section = { edits, canEdit, stage }
  // Spread into both dialogs. The column names are those after the staged edits, so an index or a
  // constraint is offered the columns as they will be called, not as the server has them now.
  const dialog = {
    schema,
    table: name,
    columns: columnNamesAfter(columns ?? [], edits),
    onCancel: () => setAdding(null),
  }

  // The new column is staged at once with an empty name, which is then filled in among the other
  // columns.
  function addColumn() {
    const column = { name: '', type: 'text', nullable: true }
    stage((edits) => ({ ...edits, addedColumns: [...edits.addedColumns, column] }))
  }

  // The staged edits go first, then the catalog is read again; a refresh of the tab only reads.
  // The button is disabled during a read or an apply, but not while an outcome is undecided, since
  // a successful read is what leads to checkOutcome above.
  function reload() {
    discardStructureEdits(id)
    void loadStructure(table)
  }

  return (
    <div
      tabIndex={-1}
      data-work=""
      className="flex min-h-0 flex-1 flex-col bg-background outline-none"
    >
      <Strip className="gap-2">
        <SidebarSearch
          className="w-50 shrink"
          placeholder="Search columns…"
          value={filter}
          onChange={setFilter}
        />
        {structure && (
          <span className="min-w-0 flex-1 truncate text-12 text-fg-2 tabular-nums">
            {sizes(structure)}
          </span>
        )}
        {canEdit && (
          <>
            <Pill disabled={isApplying || isUndecided} onClick={addColumn}>
              <Plus /> Column
            </Pill>
            <Pill disabled={isApplying || isUndecided} onClick={() => setAdding('index')}>
              <Plus /> Index
            </Pill>
            <Pill disabled={isApplying || isUndecided} onClick={() => setAdding('constraint')}>
              <Plus /> Constraint
            </Pill>
          </>
        )}
        {isReadOnly && (
          <span title="Read-only connection" className="text-12 text-fg-2">
            read-only
          </span>
        )}
        <IconButton
          variant="plain"
          label="Reload structure"
          title={count > 0 ? 'Reload structure and discard the staged changes' : undefined}
          disabled={isReading || isApplying}
          onClick={reload}
        >
          <RefreshCw className={cn(isReading && 'animate-spin')} />
        </IconButton>
      </Strip>

      {!loaded && <Loading>reading the catalog…</Loading>}
      {loaded?.state === 'failed' && (
        <div role="alert" className="flex min-h-0 flex-1 flex-col gap-2 overflow-auto p-4">
          <h3 className="text-15 font-semibold">Couldn&apos;t read this table&apos;s structure</h3>
          <CodeBlock>{loaded.message}</CodeBlock>
        </div>
      )}
      {structure && (
        // Nothing can be edited while changes are applied, since it would be taken for a part of them.
        <div className="min-h-0 flex-1 overflow-auto" inert={isApplying || isUndecided}>
          <ColumnsSection
            schema={schema}
            columns={structure.columns}
            filter={filter}
            {...section}
          />
          <ConstraintsSection constraints={structure.constraints} {...section} />
          <IndexesSection indexes={structure.indexes} {...section} />
        </div>
      )}
      {canEdit && count > 0 && (
        <StagedPanel table={table} plan={plan} count={count} apply={apply} />
      )}

      <PgTypeDatalist />
      <AddIndexDialog
        open={adding === 'index'}
        onAdd={(index) => {
          // Appended to the edits as they are at that moment, not to those of this render.
          stage((edits) => ({ ...edits, addedIndexes: [...edits.addedIndexes, index] }))
          // Which dialog is open is held in this one state, so null closes it.
          setAdding(null)
        }}
        {...dialog}
      />
      <AddConstraintDialog
        open={adding === 'constraint'}
        hasPrimaryKey={hasPrimaryKey(structure, edits)}
        onAdd={(constraint) => {
          // As with an index, the constraint is only staged here; the server hears of it when the
          // plan is applied.
          stage((edits) => ({
            ...edits,
            addedConstraints: [...edits.addedConstraints, constraint],
          }))
          setAdding(null)
        }}
        {...dialog}
      />
    </div>
  )
}

/**
 * Counts what was read from the server: staged additions and drops don't change it, nor does the
 * filter. The plural of index is spelled out because it isn't formed with a plain s.
 */
function sizes({ columns, constraints, indexes }: TableStructure): string {
  return [
    counted(columns.length, 'column'),
    counted(constraints.length, 'constraint'),
    counted(indexes.length, 'index', 'indexes'),
  ].join(' · ')
}

/**
 * Tells whether the table would have a primary key after the staged edits. A staged one counts at
 * once, and one on the server stops counting when its name is among the dropped. With t_pkey
 * dropped and nothing added the answer is false, so a new key can replace the old one in the same
 * plan.
 */
function hasPrimaryKey(
  structure: TableStructure | undefined,
  { droppedConstraints, addedConstraints }: typeof NO_EDITS,
): boolean {
  // The comparison with true turns the undefined of a structure that isn't loaded into false.
  return (
    addedConstraints.some(({ type }) => type === 'primary') ||
    structure?.constraints.some(
      ({ type, name }) => type === 'primary' && !droppedConstraints.includes(name),
    ) === true
  )
}
