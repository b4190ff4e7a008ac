// The menus below a message: a few things to choose, each said in a sentence.

import { Check } from 'lucide-react'
import { useId, type ComponentProps, type ReactNode } from 'react'
import { Badge } from '../../ui/badge'
import { MenuContent } from '../../ui/menu-content'
import { moveMenuFocus } from '../../ui/menu-item'

/** Opens above its button, with the focus on what is chosen now. */
export function ChoiceMenu(menu: ComponentProps<typeof MenuContent>) {
  // The caller's props are spread after the ones set here, so a menu that passes its own side or
  // onOpenAutoFocus replaces the upward placement or the focus rule.
  return (
    <MenuContent
      side="top"
      onOpenAutoFocus={(event) => {
        const rows = event.currentTarget as Element
        // Takes the first checked row in document order. In a menu with several groups, that is
        // the chosen row of the first group that has one.
        const chosen = rows.querySelector<HTMLElement>('[aria-checked="true"]')
        // With nothing checked, the event keeps its default and the focus goes wherever the menu
        // would put it by itself.
        if (!chosen) return
        event.preventDefault()
        chosen.focus()
      }}
      {...menu}
    />
  )
}

/**
 * The generated id ties the visible heading to the group, so screen readers announce the heading,
 * and several groups on one page do not clash.
 */
export function ChoiceGroup({ label, children }: { label: string; children: ReactNode }) {
  const id = useId()
  return (
    <div role="group" aria-labelledby={id}>
      <div id={id} className="px-2 pt-1.5 pb-0.5 text-11 font-semibold text-fg-2">
        {label}
      </div>
      {children}
    </div>
  )
}

export interface ChoiceItemProps {
  label: string
  icon?: ReactNode
  detail?: string | undefined
  isDefault?: boolean | undefined
  isChosen: boolean
  staysOpen?: boolean // so that the user sees the new choice
  onChoose: () => void
}

export function ChoiceItem({
  label,
  icon,
  detail,
  isDefault = false,
  isChosen,
  staysOpen = false,
  onChoose,
}: ChoiceItemProps) {
  return (
    <button
      type="button"
      role="menuitemradio"
      aria-checked={isChosen}
      onKeyDown={moveMenuFocus}
      onPointerMove={({ currentTarget }) => {
        // The pointer moves the real focus, so mouse and keyboard share one highlighted row. The
        // check avoids a focus call for each move within the same row, and preventScroll keeps the
        // list from sliding away under the pointer.
        if (document.activeElement !== currentTarget) currentTarget.focus({ preventScroll: true })
      }}
      onClick={(event) => {
        // A plain button has no default action to stop. The prevented event is a signal to the
        // menu around the row, and it is set before onChoose runs.
        if (staysOpen) event.preventDefault()
        onChoose()
      }}
      className="group flex w-full items-start gap-2 rounded-xs px-2 py-1 text-left outline-none highlighted:bg-accent-fill highlighted:text-white"
    >
      {icon && <span className="mt-0.5 text-fg-2 group-highlighted:text-inherit">{icon}</span>}
      <span className="flex min-w-0 flex-1 flex-col">
        <span className="flex items-center gap-1.5">
          <span className="truncate group-aria-checked:font-medium">{label}</span>
          {isDefault && (
            <Badge className="h-4 px-1 group-highlighted:bg-white/20 group-highlighted:text-inherit">
              Default
            </Badge>
          )}
        </span>
        {detail && (
          <span className="text-12 wrap-anywhere text-fg-2 group-highlighted:text-inherit">
            {detail}
          </span>
        )}
      </span>
      <Check className="invisible mt-0.5 size-3.5 group-aria-checked:visible" />
    </button>
  )
}
