import { Plus } from 'lucide-react'
import { useState, type FormEvent } from 'react'
import { Button } from '../../../ui/button'
import { FieldError } from '../../../ui/field-error'
import { Popover, PopoverContent } from '../../../ui/popover'
import { SectionHeading } from '../../../ui/section-heading'
import { Spinner } from '../../../ui/spinner'
import { useSending } from '../../use-sending'
import { AddTrigger } from './add-trigger'
import { EntryField } from './entry-field'

export interface FieldsPopoverProps {
  label: string
  title: string
  fields: readonly string[] // the first one is needed
  problem?: (texts: readonly string[]) => string | undefined
  onSubmit: (texts: readonly string[]) => Promise<unknown>
}

/** Adds elements, one after the other: it stays open for the next. */
export function FieldsPopover({ label, title, fields, problem, onSubmit }: FieldsPopoverProps) {
  const empty = fields.map(() => '')
  const [isOpen, setOpen] = useState(false)
  const [texts, setTexts] = useState<readonly string[]>(empty)
  const { isBusy, error, send, clearError } = useSending()
  const fault = problem?.(texts)
  const isReady = texts[0] !== '' && fault === undefined && !isBusy

  async function submit(event: FormEvent) {
    event.preventDefault()
    const form = event.currentTarget as HTMLFormElement
    if (!isReady || !(await send(() => onSubmit(texts)))) return
    setTexts(empty)
    form.querySelector('textarea')?.focus()
  }

  function changeOpen(open: boolean) {
    if (isBusy) return
    setOpen(open)
    clearError()
  }

  const message = error ?? (texts.some((text) => text !== '') ? fault : undefined)
  return (
    <Popover open={isOpen} onOpenChange={changeOpen}>
      <AddTrigger label={label} title={title} icon={<Plus />} />
      <PopoverContent align="end" aria-label={title}>
        <form onSubmit={(event) => void submit(event)} className="flex flex-col gap-2">
          <SectionHeading>{title}</SectionHeading>
          {fields.map((name, index) => (
            <EntryField
              key={name}
              aria-label={name.charAt(0).toUpperCase() + name.slice(1)}
              placeholder={name}
              inputMode={name === 'score' ? 'decimal' : undefined}
              value={texts[index]!}
              onValue={(text) => setTexts(texts.with(index, text))}
            />
          ))}
          {message !== undefined && <FieldError>{message}</FieldError>}
          <Button
            type="submit"
            size="sm"
            variant="primary"
            disabled={!isReady}
            className="self-end"
          >
            {isBusy && <Spinner />} {label.split(' ')[0]}
          </Button>
        </form>
      </PopoverContent>
    </Popover>
  )
}
