import type { ReactNode } from 'react'
import { Button } from '../ui/button'
import { Field, type FieldControl } from '../ui/field'
import { Input } from '../ui/input'
import { cn } from '../ui/cn'
import type { ConnectionForm } from './connection-form'
import type { FormProblem } from './form-problems'
import { useFormView } from './form-view'
import { changeForm } from './use-connection-editor'

export interface FormRowProps {
  id: string // of the control that the label names
  label: ReactNode
  hint?: ReactNode
  beside?: string // the id of a second control in the row, whose problem is shown below as well
  children: (control: FieldControl) => ReactNode
}

/** A row of the connection form, with what is wrong in it and the click that mends it. */
export function FormRow({ id, label, hint, beside, children }: FormRowProps) {
  const { problems } = useFormView()
  const own = problems.get(id)
  const problem = own ?? (beside ? problems.get(beside) : undefined)
  return (
    <Field
      id={id}
      layout="row"
      label={label}
      hint={hint}
      error={problem && <ProblemLine {...problem} />}
    >
      {(control) => children({ ...control, 'aria-invalid': own ? true : undefined })}
    </Field>
  )
}

function ProblemLine({ message, fix }: FormProblem) {
  return (
    <>
      {message}{' '}
      {fix && (
        <Button
          type="button"
          variant="link"
          className="text-12"
          onClick={() => changeForm(fix.apply)}
        >
          {fix.label}
        </Button>
      )}
    </>
  )
}

export interface TextRowProps extends Omit<FormRowProps, 'children' | 'beside'> {
  value: string
  onChange: (form: ConnectionForm, value: string) => ConnectionForm
  placeholder?: string | undefined
  secret?: boolean
  plain?: boolean // text for people; everything else is read by a server
  className?: string
  children?: ReactNode // buttons at its right
}

/** A row with one line of text. */
export function TextRow({
  value,
  onChange,
  placeholder,
  secret = false,
  plain = false,
  className,
  children,
  ...row
}: TextRowProps) {
  return (
    <FormRow {...row}>
      {(control) => (
        <>
          <Input
            {...control}
            type={secret ? 'password' : 'text'}
            value={value}
            placeholder={placeholder}
            autoComplete={secret ? 'new-password' : 'off'}
            spellCheck={false}
            className={cn(!plain && !secret && 'font-mono placeholder:font-sans', className)}
            onChange={({ target }) => changeForm((form) => onChange(form, target.value))}
          />
          {children}
        </>
      )}
    </FormRow>
  )
}
