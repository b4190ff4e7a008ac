import type { ReactNode } from 'react'
import type { FieldControl } from '../ui/field'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../ui/select'

export interface ChoiceOption<Value> {
  readonly value: Value
  readonly label: ReactNode
}

export interface ChoiceProps<Value> extends Partial<FieldControl> {
  value: Value // a value that is not among the options leaves the field empty
  options: readonly ChoiceOption<Value>[]
  onChange: (value: Value) => void
}

export function Choice<Value extends string | number | null>({
  value,
  options,
  onChange,
  ...control
}: ChoiceProps<Value>) {
  const isOffered = options.some((option) => option.value === value)
  return (
    <Select
      value={isOffered ? String(value) : ''}
      onValueChange={(text) => {
        const chosen = options.find((option) => String(option.value) === text)
        if (chosen) onChange(chosen.value)
      }}
    >
      <SelectTrigger {...control} className="w-72">
        <SelectValue />
      </SelectTrigger>
      <SelectContent>
        {options.map((option) => (
          <SelectItem key={String(option.value)} value={String(option.value)}>
            {option.label}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}

/** A label that keeps its blanks, which set off the text after a name. */
export function spaced(label: string): ReactNode {
  return <span className="whitespace-pre">{label}</span>
}

/** Numbers to choose from. One that was set elsewhere is offered too, or the field would be empty. */
export function numberOptions(
  offered: readonly number[],
  current: number,
  labelOf: (value: number) => string,
): ChoiceOption<number>[] {
  const values = offered.includes(current) ? offered : [current, ...offered]
  return values.map((value) => ({ value, label: labelOf(value) }))
}
