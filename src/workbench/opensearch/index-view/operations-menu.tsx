/*
 * Renders the menu of operations on a whole index, with a small reindex form below the entries.
 * Nothing is sent to the cluster from here: a picked entry goes to onRun and a submitted
 * destination to onReindex, and the caller does the rest. Without write access the entries, the
 * input and the button are all disabled, while the menu itself still opens and gives the reason.
 */
import { ChevronDown, Wrench } from 'lucide-react'
import { useState, type FormEvent } from 'react'
import { useOsWriteAccess } from '../../store/opensearch/os-write-access'
import { Input } from '../../ui/input'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Pill } from '../../ui/pill'
import { Popover, PopoverTrigger } from '../../ui/popover'
import { ViewAction } from '../view-action'
import { INDEX_OPERATIONS, type IndexOperation } from './index-operations'

export interface OperationsMenuProps {
  indexName: string
  onRun: (operation: IndexOperation) => void
  onReindex: (destination: string) => void
}

export function OperationsMenu({ indexName, onRun, onReindex }: OperationsMenuProps) {
  const { canWrite, reason } = useOsWriteAccess()
  const [isOpen, setOpen] = useState(false)
  const [typed, setTyped] = useState('')
  // Trimmed once, so that the guard, the button and the callback agree: " logs-2 " is passed on as
  // "logs-2", and blanks alone count as empty.
  const destination = typed.trim()

  function reindex(event: FormEvent) {
    event.preventDefault()
    // The same condition that disables the button, so onReindex never receives an empty name.
    if (!canWrite || destination === '') return
    // The popover is controlled, so the submit has to close it. The typed text is state of this
    // component, not of the popover's content, and is still there when the menu opens again.
    setOpen(false)
    onReindex(destination)
  }

  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <ViewAction
          icon={<Wrench />}
          label="Operations"
          aria-label="Index operations"
          title={reason ?? 'Index operations'}
        >
          <ChevronDown className="size-3" />
        </ViewAction>
      </PopoverTrigger>
      <MenuContent
        aria-label="Index operations"
        align="end"
        className="w-72"
        below={
          <div className="border-t border-line p-1">
            <form onSubmit={reindex} className="flex gap-1 p-1">
              <Input
                value={typed}
                onChange={({ target }) => setTyped(target.value)}
                placeholder={`${indexName}-copy`}
                aria-label="Reindex destination"
                autoComplete="off"
                spellCheck={false}
                disabled={!canWrite}
                className="h-6 font-mono"
              />
              <Pill type="submit" disabled={!canWrite || destination === ''}>
                Reindex
              </Pill>
            </form>
            {reason !== null && <p className="px-2 pb-1 text-12 text-fg-2">{reason}</p>}
          </div>
        }
      >
        {INDEX_OPERATIONS.map((operation) => (
          <MenuItem
            key={operation.label}
            label={operation.label}
            title={operation.description}
            disabled={!canWrite}
            onClick={() => onRun(operation)}
          />
        ))}
      </MenuContent>
    </Popover>
  )
}
