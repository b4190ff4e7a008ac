/*
 * Renders a popover with one text field per name in `fields` and submits their texts in that
 * order. The texts, the sending and the opening and closing live in useNextElement; this component
 * adds the rule for when the form is ready and which message it shows. Both the button and Enter
 * in a field go through the same submit.
 */
import { Plus } from 'lucide-react'
import type { FormEvent } from 'react'
import { Button } from '../../../ui/button'
import { FieldError } from '../../../ui/field-error'
import { Popover, PopoverContent } from '../../../ui/popover'
import { SectionHeading } from '../../../ui/section-heading'
import { Spinner } from '../../../ui/spinner'
import { AddTrigger } from './add-trigger'
import { EntryField } from './entry-field'
import { useNextElement } from './use-next-element'

export interface FieldsPopoverProps {
  label: string
  title: string
  fields: readonly string[] // the first one is needed
  /**
   * Called with the texts at each render, so it should be quick; undefined means that they can be
   * submitted.
   */
  problem?: (texts: readonly string[]) => string | undefined
  onSubmit: (texts: readonly string[]) => Promise<unknown>
}

/** Adds elements, one after the other: it stays open for the next. */
export function FieldsPopover({ label, title, fields, problem, onSubmit }: FieldsPopoverProps) {
  const element = useNextElement(fields.length, onSubmit)
  const { form, texts, setText, add, isBusy, error, popover, opening } = element
  const fault = problem?.(texts)
  // The other texts may be empty unless `problem` objects, so a hash field can be set to an empty
  // value.
  const isReady = texts[0] !== '' && fault === undefined

  function submit(event: FormEvent) {
    event.preventDefault()
    // Enter reaches this even while the button is disabled.
    if (isReady) add()
  }

  // An error from sending goes before a fault in the texts. A fault waits until something is
  // typed: a form just opened for a member and a score does not complain about the blank score.
  const message = error ?? (texts.some((text) => text !== '') ? fault : undefined)
  return (
    <Popover {...popover}>
      <AddTrigger label={label} title={title} icon={<Plus />} />
      <PopoverContent key={opening} align="end" aria-label={title}>
        <form ref={form} onSubmit={submit} className="flex flex-col gap-2">
          <SectionHeading>{title}</SectionHeading>
          {fields.map((name, index) => (
            <EntryField
              key={name}
              aria-label={name.charAt(0).toUpperCase() + name.slice(1)}
              placeholder={name}
              inputMode={name === 'score' ? 'decimal' : undefined}
              value={texts[index]!}
              onValue={(text) => setText(index, text)}
            />
          ))}
          {message !== undefined && (
            <FieldError className="wrap-anywhere whitespace-pre-line">{message}</FieldError>
          )}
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
