import { Checkbox } from '../../ui/checkbox'
import { ChoiceLabel } from '../../ui/label'
import { toggledInList } from './toggled-in-list'

export interface ColumnPickerProps {
  label: string
  columns: readonly string[]
  value: readonly string[] // in the order in which they were picked
  onChange: (picked: readonly string[]) => void
}

/** Chooses columns whose order counts. */
export function ColumnPicker({ label, columns, value, onChange }: ColumnPickerProps) {
  return (
    <fieldset className="flex min-w-0 flex-col gap-1">
      <legend className="contents font-medium">{label}</legend>
      <div className="flex max-h-36 flex-col overflow-y-auto rounded-sm bg-field py-1 inset-ring inset-ring-line-strong">
        {columns.length === 0 && <span className="px-2 text-fg-2">no columns</span>}
        {columns.map((name) => (
          <ChoiceLabel key={name} className="h-6 shrink-0 px-2 font-mono hover:bg-hover">
            <Checkbox
              checked={value.includes(name)}
              onCheckedChange={() => onChange(toggledInList(value, name))}
            />
            <span className="min-w-0 flex-1 truncate">{name}</span>
            {value.length > 1 && value.includes(name) && (
              <span className="text-11 text-fg-2 tabular-nums">#{value.indexOf(name) + 1}</span>
            )}
          </ChoiceLabel>
        ))}
      </div>
    </fieldset>
  )
}
