import { Check } from 'lucide-react'
import type { ComponentProps, KeyboardEvent, ReactNode } from 'react'
import { arrowTarget } from './arrow-target'
import { cn } from './cn'

export interface MenuItemProps extends Omit<ComponentProps<'button'>, 'children'> {
  icon?: ReactNode
  label: ReactNode
  hint?: ReactNode
  checked?: boolean // present, true or false, for one of several choices
  tone?: 'default' | 'danger'
}

/** A row of a `Menu`. */
export function MenuItem({
  icon,
  label,
  hint,
  checked,
  tone = 'default',
  className,
  ...row
}: MenuItemProps) {
  return (
    <button
      type="button"
      role={checked === undefined ? 'menuitem' : 'menuitemradio'}
      aria-checked={checked}
      onKeyDown={moveMenuFocus}
      onPointerMove={({ currentTarget }) => {
        // The row under the pointer becomes the one from which the arrow keys go on.
        if (document.activeElement !== currentTarget) currentTarget.focus({ preventScroll: true })
      }}
      className={cn(
        'group flex h-5.5 w-full items-center gap-1.5 rounded-xs pr-2 pl-1.5 text-left text-13 outline-none',
        'disabled:opacity-40 not-disabled:highlighted:bg-accent-fill not-disabled:highlighted:text-white',
        tone === 'danger' && 'text-danger-text',
        className,
      )}
      {...row}
    >
      <span
        aria-hidden
        className={cn(
          'flex w-3.5 shrink-0 justify-center',
          tone === 'default' && 'text-fg-2 group-not-disabled:group-highlighted:text-inherit',
        )}
      >
        {checked ? <Check /> : icon}
      </span>
      <span className="min-w-0 flex-1 truncate">{label}</span>
      {hint !== undefined && (
        <span className="shrink-0 pl-4 text-12 text-fg-2 group-not-disabled:group-highlighted:text-inherit">
          {hint}
        </span>
      )}
    </button>
  )
}

/**
 * Moves the focus among the enabled rows of the menu, round its ends, or to the next that begins with the typed
 * letter. A small button within a row is a `menuitem` too, marked `data-beside`: Tab leads to it.
 */
export function moveMenuFocus(event: KeyboardEvent<HTMLElement>) {
  const menu = event.currentTarget.closest('[role="menu"]')
  if (!menu) return
  const rows = [...menu.querySelectorAll<HTMLElement>(enabledRow)]
  const position = rows.indexOf(event.currentTarget)
  const next = arrowTarget(event.key, ['ArrowUp', 'ArrowDown'], position, rows.length)
  const after = [...rows.slice(position + 1), ...rows.slice(0, position + 1)]
  const target = next === undefined ? after.find((row) => startsWith(row, event)) : rows[next]
  if (!target) return
  event.preventDefault()
  target.focus()
}

function startsWith(row: Element, { key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  if (key.length !== 1 || key === ' ' || ctrlKey || altKey || metaKey) return false
  return row.textContent.trim().toLowerCase().startsWith(key.toLowerCase())
}

const enabledRow =
  ':is([role="menuitem"], [role="menuitemradio"]):not(:disabled, [aria-disabled="true"], [data-beside])'
