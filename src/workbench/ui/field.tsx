import { useId, type ReactNode } from 'react'
import { cn } from './cn'
import { FieldError } from './field-error'
import { Hint } from './hint'
import { Label } from './label'

/** What ties a control to the label, the hint and the error around it. */
export interface FieldControl {
  id: string
  'aria-invalid': true | undefined
  'aria-describedby': string | undefined
}

export interface FieldProps {
  label: ReactNode
  id?: string // where something else has to find the control
  hint?: ReactNode
  error?: ReactNode // replaces the hint
  layout?: 'stack' | 'row' // row: the label right-aligned in a column of 124 px, as forms have it
  className?: string
  children: (control: FieldControl) => ReactNode
}

/** `<Field label="Port" error={problem}>{(control) => <Input {...control} value={port} />}</Field>` */
export function Field({
  label,
  id: givenId,
  hint,
  error,
  layout = 'stack',
  className,
  children,
}: FieldProps) {
  const ownId = useId()
  const id = givenId ?? ownId
  const noteId = `${id}-note`
  const hasNote = Boolean(error || hint)
  const row = layout === 'row'
  return (
    <div className={cn('group/field flex min-w-0', row ? 'gap-3' : 'flex-col gap-1', className)}>
      <Label
        htmlFor={id}
        className={cn(
          row && 'flex h-6.5 w-31 shrink-0 items-center justify-end font-normal text-fg-2',
        )}
      >
        {label}
      </Label>
      <div className="flex min-w-0 flex-1 flex-col gap-1">
        <div className={cn('flex min-w-0 items-center gap-2', row && 'min-h-6.5')}>
          {children({
            id,
            'aria-invalid': error ? true : undefined,
            'aria-describedby': hasNote ? noteId : undefined,
          })}
        </div>
        {error ? (
          <FieldError id={noteId}>{error}</FieldError>
        ) : (
          hint && (
            <Hint id={noteId} className="group-has-disabled/field:opacity-40">
              {hint}
            </Hint>
          )
        )}
      </div>
    </div>
  )
}
