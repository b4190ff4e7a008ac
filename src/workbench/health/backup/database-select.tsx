import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select'

/** Lists the databases to choose from; only the chosen one until the others are known. */
export function DatabaseSelect({
  names,
  value,
  onChange,
  disabled,
}: {
  names: readonly string[]
  value: string
  onChange: (name: string) => void
  disabled: boolean
}) {
  const offered = (names.length > 0 ? names : [value]).filter((name) => name !== '')
  return (
    <Select value={value} onValueChange={onChange} disabled={disabled}>
      <SelectTrigger aria-label="Database" className="font-mono">
        <SelectValue placeholder="Database" />
      </SelectTrigger>
      <SelectContent>
        {offered.map((name) => (
          <SelectItem key={name} value={name} className="font-mono">
            {name}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}
