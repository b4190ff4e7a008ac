// What every section of the settings is made of.

import { useId, type ReactNode } from 'react'
import { Checkbox } from '../ui/checkbox'
import { Field } from '../ui/field'
import { ChoiceLabel } from '../ui/label'
import { Choice, type ChoiceOption } from './choice'
import { useSetting, type SettingKey, type SettingValue } from './use-setting'

export function Rows({ children }: { children: ReactNode }) {
  return <div className="flex flex-col gap-2.5">{children}</div>
}

/** The heading of a further group of rows. */
export function SubHeading({ children }: { children: ReactNode }) {
  return (
    <h3 className="mt-4.5 border-t border-line-soft pt-4.5 pb-2.5 pl-34 font-semibold">
      {children}
    </h3>
  )
}

/**
 * The notes under a row. SettingCheck and SettingChoice take only the hint from their caller and
 * fill in the error from useSetting.
 */
export interface RowNotes {
  hint?: ReactNode
  error?: string | undefined // why the last choice was not saved
}

export interface CheckRowProps extends RowNotes {
  caption?: string
  checked: boolean
  onChange: (checked: boolean) => void
  children: ReactNode
}

/**
 * Field passes its child function the id of the note, which ties hint and error to the checkbox
 * for screen readers. The children become the checkbox's label, through the id shared by htmlFor
 * and the box.
 */
export function CheckRow({ caption, checked, onChange, children, ...notes }: CheckRowProps) {
  // Unique for each mounted row, so a click on one label cannot switch the box of another.
  const id = useId()
  return (
    // The caption may stand for several checkboxes, so it is the label of none.
    <Field layout="row" label={caption} {...notes}>
      {({ 'aria-describedby': note }) => (
        <ChoiceLabel htmlFor={id} className="items-start py-1">
          <Checkbox
            id={id}
            aria-describedby={note}
            checked={checked}
            onCheckedChange={(state) => onChange(state === true)}
            className="mt-0.5"
          />
          {children}
        </ChoiceLabel>
      )}
    </Field>
  )
}

export interface ChoiceRowProps<Value> extends RowNotes {
  label: string
  value: Value
  options: readonly ChoiceOption<Value>[]
  onChange: (value: Value) => void
}

/**
 * Label, hint and error go to Field; what is left (value, options, onChange) goes to Choice, after
 * the control props that Field supplies.
 */
export function ChoiceRow<Value extends string | number | null>({
  label,
  hint,
  error,
  ...choice
}: ChoiceRowProps<Value>) {
  return (
    <Field layout="row" label={label} hint={hint} error={error}>
      {(control) => <Choice {...control} {...choice} />}
    </Field>
  )
}

/**
 * Maps each setting key to itself if its value fits, otherwise to never, and then takes the union.
 * KeysOf<boolean> keeps 'presentationMode' and drops 'queryTimeoutMs', so binding a checkbox to a
 * number does not compile.
 */
type KeysOf<Value> = {
  [Key in SettingKey]: SettingValue<Key> extends Value ? Key : never
}[SettingKey]

/** A box that switches one setting. */
export function SettingCheck({
  setting,
  ...row
}: Omit<CheckRowProps, 'checked' | 'onChange' | 'error'> & { setting: KeysOf<boolean> }) {
  const { value, change, error } = useSetting(setting)
  return <CheckRow checked={value} onChange={change} error={error} {...row} />
}

/** A list that sets one setting. */
export function SettingChoice<Key extends KeysOf<string | number>>({
  setting,
  ...row
}: Omit<ChoiceRowProps<SettingValue<Key>>, 'value' | 'onChange' | 'error'> & { setting: Key }) {
  // The row is spread last below, but its type leaves out value, onChange and error, so a caller
  // cannot replace the binding to the setting.
  const { value, change, error } = useSetting(setting)
  return <ChoiceRow value={value} onChange={change} error={error} {...row} />
}
