import { Plus } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../../ui/button'
import { FieldError } from '../../../ui/field-error'
import { Popover, PopoverContent } from '../../../ui/popover'
import { SectionHeading } from '../../../ui/section-heading'
import { useSending } from '../../use-sending'
import { AddTrigger } from './add-trigger'
import { EntryField } from './entry-field'

const TITLE = 'Push (LPUSH / RPUSH)'

export interface ListPushPopoverProps {
  onPush: (side: 'l' | 'r', value: string) => Promise<unknown>
}

/** Adds elements to either end of a list. Enter adds to its tail. */
export function ListPushPopover({ onPush }: ListPushPopoverProps) {
  const [isOpen, setOpen] = useState(false)
  const [value, setValue] = useState('')
  const { isBusy, error, send, clearError } = useSending()
  const isReady = value !== '' && !isBusy

  async function push(side: 'l' | 'r') {
    if (isReady && (await send(() => onPush(side, value)))) setValue('')
  }

  function changeOpen(open: boolean) {
    if (isBusy) return
    setOpen(open)
    clearError()
  }

  return (
    <Popover open={isOpen} onOpenChange={changeOpen}>
      <AddTrigger label="Push" title={TITLE} icon={<Plus />} />
      <PopoverContent align="end" aria-label={TITLE}>
        <form
          onSubmit={(event) => {
            event.preventDefault()
            void push('r')
          }}
          className="flex flex-col gap-2"
        >
          <SectionHeading>{TITLE}</SectionHeading>
          <EntryField aria-label="Value" placeholder="value" value={value} onValue={setValue} />
          {error !== null && <FieldError>{error}</FieldError>}
          <div className="flex justify-end gap-2">
            <Button
              type="button"
              size="sm"
              title="LPUSH (head)"
              disabled={!isReady}
              onClick={() => void push('l')}
            >
              ← LPUSH
            </Button>
            <Button type="submit" size="sm" title="RPUSH (tail)" disabled={!isReady}>
              RPUSH →
            </Button>
          </div>
        </form>
      </PopoverContent>
    </Popover>
  )
}
