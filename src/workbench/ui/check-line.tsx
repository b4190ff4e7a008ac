/*
 * Puts a checkbox and its text into one label; the owner holds the state and passes it back as
 * `checked`.
 */
import { Checkbox } from './checkbox'
import { ChoiceLabel } from './label'

export interface CheckLineProps {
  id?: string
  label: string
  checked: boolean
  /**
   * Gets false for 'indeterminate' too.
   */
  onChange: (checked: boolean) => void
  disabled?: boolean
}

/** A choice of a form on its own line. */
export function CheckLine({ id, label, checked, onChange, disabled = false }: CheckLineProps) {
  return (
    <ChoiceLabel>
      <Checkbox
        id={id}
        checked={checked}
        disabled={disabled}
        onCheckedChange={(state) => onChange(state === true)}
      />
      {label}
    </ChoiceLabel>
  )
}
