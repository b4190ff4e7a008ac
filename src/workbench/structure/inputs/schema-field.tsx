import { useSession } from '../../store/use-session'
import { ChoiceField } from './choice-field'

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
  const schema = useSession((session) => session.schema)
  const names = schema?.schemas.map(({ name }) => name) ?? []
  return (
    <ChoiceField
      label="Schema"
      value={value}
      options={names.includes(initial) ? names : [initial, ...names]}
      onChange={onChange}
    />
  )
}
