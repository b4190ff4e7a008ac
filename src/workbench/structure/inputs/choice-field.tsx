import { useId } from 'react'
import { Label } from '../../ui/label'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select'

export interface ChoiceFieldProps<Value extends string> {
  label: string
  ariaLabel?: string // where the field's name says more than its label
  value: Value | '' // empty until one is chosen
  placeholder?: string
  options: readonly (Value | { value: Value; label: string; disabled?: boolean })[]
  onChange: (value: Value) => void
}

export function ChoiceField<Value extends string>({
  label,
  ariaLabel,
  value,
  placeholder,
  options,
  onChange,
}: ChoiceFieldProps<Value>) {
  const id = useId()
  return (
    // No `Field`: that dims its label for a single option that is disabled.
    <div className="flex min-w-0 flex-1 flex-col gap-1">
      <Label htmlFor={id}>{label}</Label>
      <Select value={value} onValueChange={onChange}>
        <SelectTrigger id={id} aria-label={ariaLabel}>
          <SelectValue placeholder={placeholder} />
        </SelectTrigger>
        <SelectContent>
          {options.map((option) => {
            const {
              value,
              label,
              disabled = false,
            } = typeof option === 'string' ? { value: option, label: option } : option
            return (
              <SelectItem key={value} value={value} disabled={disabled}>
                {label}
              </SelectItem>
            )
          })}
        </SelectContent>
      </Select>
    </div>
  )
}
