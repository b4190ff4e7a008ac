/*
 * Renders a popover with one text field and two buttons, one for each end of a list.
 * useNextElement holds the text and does the sending; the chosen side is passed through its `add`
 * and comes back in the callback that calls onPush. Enter and the RPUSH button both arrive by the
 * form's submit, the LPUSH button by its own click.
 */
import { Plus } from 'lucide-react'
import { Button } from '../../../ui/button'
import { FieldError } from '../../../ui/field-error'
import { Popover, PopoverContent } from '../../../ui/popover'
import { SectionHeading } from '../../../ui/section-heading'
import { Spinner } from '../../../ui/spinner'
import { AddTrigger } from './add-trigger'
import { EntryField } from './entry-field'
import { useNextElement, type ListSide } from './use-next-element'

const TITLE = 'Push (LPUSH / RPUSH)'

export interface ListPushPopoverProps {
  onPush: (side: ListSide, value: string) => Promise<unknown>
}

/** Adds elements to either end of a list. Enter adds to its tail. */
export function ListPushPopover({ onPush }: ListPushPopoverProps) {
  // The hook works with an array of texts, here of length one. A call without a side counts as a
  // push to the tail.
  const element = useNextElement(1, ([text = ''], side = 'r') => onPush(side, text))
  const { form, texts, setText, add, isBusy, error, popover, opening } = element
  const [value = ''] = texts
  const isReady = value !== ''

  function push(side: ListSide) {
    // The disabled buttons do not stop Enter from submitting, so an empty value is turned away
    // here.
    if (isReady) add(side)
  }

  return (
    <Popover {...popover}>
      <AddTrigger label="Push" title={TITLE} icon={<Plus />} />
      <PopoverContent key={opening} align="end" aria-label={TITLE}>
        <form
          ref={form}
          onSubmit={(event) => {
            // Keeps the browser from sending the form itself and loading a page. LPUSH has type
            // button so that its click does not end up here as well and push a second time.
            event.preventDefault()
            push('r')
          }}
          className="flex flex-col gap-2"
        >
          <SectionHeading>{TITLE}</SectionHeading>
          <EntryField
            aria-label="Value"
            placeholder="value"
            value={value}
            onValue={(text) => setText(0, text)}
          />
          {error !== null && (
            <FieldError className="wrap-anywhere whitespace-pre-line">{error}</FieldError>
          )}
          <div className="flex justify-end gap-2">
            <Button
              type="button"
              size="sm"
              title="LPUSH (head)"
              disabled={!isReady}
              onClick={() => push('l')}
            >
              ← LPUSH
            </Button>
            <Button type="submit" size="sm" title="RPUSH (tail)" disabled={!isReady}>
              {isBusy && <Spinner />} RPUSH →
            </Button>
          </div>
        </form>
      </PopoverContent>
    </Popover>
  )
}
