// The other end of a foreign key: a table, and one of its columns for each of ours.

import { useEffect, useState } from 'react'
import {
  FK_ACTIONS,
  type FkAction,
  type ForeignKeySpec,
} from '../../store/structure/structure-parts'
import { Field } from '../../ui/field'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select'
import { ChoiceField } from '../inputs/choice-field'
import { TableChooser, type TableName } from '../inputs/table-chooser'
import { readStructure } from '../read-structure'

/**
 * The choices made so far in the form, including unfinished ones: table is null until one is
 * chosen, and columns holds an entry only for local columns that were given a partner.
 */
export interface Reference {
  readonly table: TableName | null
  readonly columns: ReadonlyMap<string, string> // by the local column
  readonly onDelete: FkAction
  readonly onUpdate: FkAction
}

/**
 * The starting value, without a table or columns. Its Map is one shared object, so it must be
 * copied before a change, as ReferenceFields does.
 */
export const NO_REFERENCE: Reference = {
  table: null,
  columns: new Map(),
  onDelete: 'NO ACTION',
  onUpdate: 'NO ACTION',
}

/** What was not chosen yet is an empty name. */
export function foreignKeyOf(
  columns: readonly string[],
  { table, columns: chosen, onDelete, onUpdate }: Reference,
): ForeignKeySpec {
  // Goes by the order of the local columns, not the order of choosing, so both lists pair up by
  // position. With columns a and b and only b matched to id, this gives ['', 'id'].
  const refColumns = columns.map((column) => chosen.get(column) ?? '')
  // Without a table, the defaults turn both names into empty strings.
  const { schema: refSchema = '', name: refTable = '' } = table ?? {}
  return { type: 'foreign', columns, refSchema, refTable, refColumns, onDelete, onUpdate }
}

/**
 * A controlled group of inputs: it changes nothing itself, but passes onChange a whole new
 * Reference for each choice. Choosing a table also empties the column map, because the earlier
 * choices named columns of another table. The column pickers appear once there is a table.
 */
export function ReferenceFields({
  columns,
  reference,
  onChange,
}: {
  columns: readonly string[]
  reference: Reference
  onChange: (reference: Reference) => void
}) {
  const { table, onDelete, onUpdate } = reference
  // All pickers offer this same list, so it is read once per table and not once per local column.
  const offered = useColumnNames(table)
  return (
    <>
      <Field label="References table">
        {({ id }) => (
          <TableChooser
            id={id}
            label="Referenced table"
            value={table}
            onChange={(table) => onChange({ ...reference, table, columns: new Map() })}
          />
        )}
      </Field>
      {table &&
        columns.map((column) => (
          <div key={column} className="flex items-center gap-2">
            <span className="min-w-0 flex-1 truncate text-right font-mono">{column}</span>
            <span className="text-fg-2">→</span>
            <Select
              value={reference.columns.get(column) ?? ''}
              onValueChange={(chosen) =>
                onChange({ ...reference, columns: new Map(reference.columns).set(column, chosen) })
              }
            >
              <SelectTrigger
                aria-label={`Referenced column for ${column}`}
                className="flex-1 font-mono"
              >
                <SelectValue placeholder="column" />
              </SelectTrigger>
              <SelectContent>
                {offered.map((name) => (
                  <SelectItem key={name} value={name} className="font-mono">
                    {name}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          </div>
        ))}
      <div className="flex gap-3">
        <ChoiceField
          label="ON DELETE"
          value={onDelete}
          options={FK_ACTIONS}
          onChange={(onDelete) => onChange({ ...reference, onDelete })}
        />
        <ChoiceField
          label="ON UPDATE"
          value={onUpdate}
          options={FK_ACTIONS}
          onChange={(onUpdate) => onChange({ ...reference, onUpdate })}
        />
      </div>
    </>
  )
}

/** Empty until they are read, and when they cannot be. */
function useColumnNames(table: Reference['table']): readonly string[] {
  const [names, setNames] = useState<readonly string[]>([])
  // Runs again when the table object changes. Choosing a column or an action spreads the old
  // reference and keeps that object, so it causes no new read.
  useEffect(() => {
    if (!table) return
    // Belongs to this run of the effect alone. If the table changes from A to B while A is being
    // read, A's late answer finds false here and is dropped, so it cannot replace the names of B.
    let isWanted = true
    // Clears the names of the previous table, which would otherwise be offered during the read and
    // after a failed one.
    setNames([])
    void readStructure(table.schema, table.name).then((loaded) => {
      if (isWanted && loaded.state === 'loaded') {
        setNames(loaded.structure.columns.map(({ name }) => name))
      }
    })
    return () => {
      isWanted = false
    }
  }, [table])
  return names
}
