import { Field } from './field'
import { Input } from './input'

export interface TypedConfirmationProps {
  expected: string
  isProduction?: boolean
  value: string
  onChange: (typed: string) => void
}

/** A field in which the user has to type the full name of what is about to go, or how much it is. */
export function TypedConfirmation({
  expected,
  isProduction = false,
  value,
  onChange,
}: TypedConfirmationProps) {
  return (
    <Field
      label={
        <span className="wrap-anywhere">
          {isProduction ? 'Production connection — type' : 'Type'}{' '}
          <span className="font-mono select-text">{expected}</span> to confirm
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
