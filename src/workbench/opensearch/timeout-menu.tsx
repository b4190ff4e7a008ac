/*
 * Shows a clock button that names the current timeout and opens a list of the choices. It keeps no
 * state: the check mark follows from `value`, and a click only hands the milliseconds to
 * `onChange`, so the caller has to store them. A value outside the list is named on the button but
 * checks no item.
 */
import { Clock } from 'lucide-react'
import { IconButton } from '../ui/icon-button'
import { MenuLabel } from '../ui/menu'
import { MenuContent } from '../ui/menu-content'
import { MenuItem } from '../ui/menu-item'
import { Popover, PopoverTrigger } from '../ui/popover'
import { TIMEOUT_CHOICES, timeoutLabel } from './timeout-choices'

/** How long this tab's requests may take. */
export function TimeoutMenu({
  value,
  onChange,
}: {
  value: number
  onChange: (timeoutMs: number) => void
}) {
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton variant="plain" label={`Timeout: ${timeoutLabel(value)}`}>
          <Clock />
        </IconButton>
      </PopoverTrigger>
      <MenuContent aria-label="Request timeout" side="top" align="end">
        <MenuLabel>Request timeout</MenuLabel>
        {TIMEOUT_CHOICES.map((choice) => (
          <MenuItem
            key={choice}
            label={timeoutLabel(choice)}
            checked={choice === value}
            onClick={() => onChange(choice)}
          />
        ))}
      </MenuContent>
    </Popover>
  )
}
