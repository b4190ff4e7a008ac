import { Field } from '../../ui/field'
import { Input } from '../../ui/input'

export interface TypedConfirmationProps {
  expected: string
  value: string
  onChange: (typed: string) => void
}

/** A field in which the user has to type the full name of what is about to be deleted. */
export function TypedConfirmation({ expected, value, onChange }: TypedConfirmationProps) {
  return (
    <Field
      label={
        <span className="wrap-anywhere">
          Type <span className="font-mono select-text">{expected}</span> to confirm
        </span>
      }
    >
      {(control) => (
        <Input
          {...control}
          value={value}
          onChange={(event) => onChange(event.target.value)}
          autoComplete="off"
          spellCheck={false}
          className="font-mono"
        />
      )}
    </Field>
  )
}
