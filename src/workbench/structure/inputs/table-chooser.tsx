import type { SchemaTable } from '../../../shared/schema/schema-info'
import { useSession } from '../../store/use-session'
import { SearchSelect } from '../../ui/search-select'

export type TableName = Pick<SchemaTable, 'schema' | 'name'>

export interface TableChooserProps {
  id?: string
  label: string
  disabled?: boolean
  value: TableName | null
  onChange: (table: TableName) => void
}

/** Chooses a table of the database that holds rows of its own. */
export function TableChooser({ id, label, disabled, value, onChange }: TableChooserProps) {
  const schema = useSession((session) => session.schema)
  const tables: readonly TableName[] = (schema?.tables ?? []).filter(
    ({ kind }) => kind === 'table' || kind === 'partitioned',
  )
  return (
    <SearchSelect
      id={id}
      label={label}
      disabled={disabled}
      items={tables}
      textOf={({ schema, name }) => `${schema}.${name}`}
      chosen={value ?? undefined}
      placeholder="Choose a table"
      isCode
      searchLabel="Search tables"
      empty="No matching table"
      onChoose={onChange}
    />
  )
}
