import { useId } from 'react'
import { isSystemSchema } from '../../../shared/schema/is-system-schema'
import { useSession } from '../../store/use-session'
import { Label } from '../../ui/label'
import { SearchSelect } from '../../ui/search-select'

/** Chooses a schema of the database. `initial` is on offer even where the database has no such schema. */
export function SchemaField({
  initial,
  value,
  onChange,
}: {
  initial: string
  value: string
  onChange: (schema: string) => void
}) {
  const id = useId()
  const schema = useSession((session) => session.schema)
  const names = schema?.schemas.map(({ name }) => name) ?? []
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-1">
      <Label htmlFor={id}>Schema</Label>
      <SearchSelect
        id={id}
        label="Schema"
        items={names.includes(initial) ? names : [initial, ...names]}
        textOf={(name) => name}
        chosen={value}
        {...SCHEMA_SEARCH}
        onChoose={onChange}
      />
    </div>
  )
}

const ALL_SCHEMAS = 'All schemas'

/** Narrows what is shown to one schema of the user's; null for all. */
export function SchemaFilter({
  value,
  onChange,
  className,
}: {
  value: string | null
  onChange: (schema: string | null) => void
  className: string
}) {
  const schemas = useSession((session) => session.schema?.schemas) ?? []
  return (
    <SearchSelect
      label="Schema"
      className={className}
      items={[null, ...schemas.map(({ name }) => name).filter((name) => !isSystemSchema(name))]}
      textOf={(name) => name ?? ALL_SCHEMAS}
      chosen={value}
      {...SCHEMA_SEARCH}
      onChoose={onChange}
    />
  )
}

const SCHEMA_SEARCH = { searchLabel: 'Search schemas', empty: 'No matching schema' }
