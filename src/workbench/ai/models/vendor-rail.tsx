/*
 * Draws a vertical tab list, a start tab followed by one tab for each vendor, and reports choices
 * to the caller, which holds the active tab. Clicks and arrow keys share select, but only a click
 * also calls onClicked.
 */
import { Search, Star } from 'lucide-react'
import type { KeyboardEvent } from 'react'
import { arrowTarget } from '../../ui/arrow-target'
import { START_TAB, type RailVendor } from './picker-items'
import { VendorMark } from './vendor-mark'

export interface VendorRailProps {
  vendors: readonly RailVendor[]
  active: string // a vendor or START_TAB
  isSearching: boolean // the first tab then holds the results from all vendors
  onSelect: (tab: string) => void
  onClicked: () => void // after a choice with the pointer
}

/** The tabs of the model picker, one below the other. */
export function VendorRail({ vendors, active, isSearching, onSelect, onClicked }: VendorRailProps) {
  const first = isSearching
    ? { id: START_TAB, title: 'Results', icon: <Search /> }
    : { id: START_TAB, title: 'Favourites, recent and newest', icon: <Star /> }
  const tabs = [
    first,
    ...vendors.map(({ id, name, count }) => ({
      id,
      title: `${name} · ${count}`,
      icon: <VendorMark vendor={id} name={name} size={18} />,
    })),
  ]
  // A search marks the first tab whatever is active. Otherwise an active id that is not among the
  // tabs gives -1, which becomes 0, so one tab is still selected and reachable with Tab.
  const shown = isSearching
    ? 0
    : Math.max(
        0,
        tabs.findIndex(({ id }) => id === active),
      )

  // The results tab is already shown during a search, so choosing it reports nothing.
  function select(index: number): void {
    const isResults = isSearching && index === 0
    if (!isResults) onSelect(tabs[index]!.id)
  }

  function selectWithKeys(event: KeyboardEvent<HTMLElement>): void {
    const next = arrowTarget(event.key, ['ArrowUp', 'ArrowDown'], shown, tabs.length)
    // Other keys keep their normal effect.
    if (next === undefined) return
    event.preventDefault()
    select(next)
    // The buttons stand in the order of tabs, so the index fits both. Focus must be moved by
    // script, as the tabs that are not selected have a tabIndex of -1.
    event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')[next]?.focus()
  }

  return (
    <div
      role="tablist"
      aria-label="Vendors"
      aria-orientation="vertical"
      onKeyDown={selectWithKeys}
      className="flex w-11 shrink-0 [scrollbar-width:none] flex-col items-center gap-0.5 overflow-y-auto border-r border-line py-2"
    >
      {tabs.map(({ id, title, icon }, index) => (
        <button
          key={id}
          type="button"
          role="tab"
          aria-selected={index === shown}
          aria-label={title}
          title={title}
          tabIndex={index === shown ? 0 : -1}
          onMouseDown={(event) => event.preventDefault()} // the focus stays in the search field
          onClick={() => {
            select(index)
            onClicked()
          }}
          className="flex size-8 shrink-0 items-center justify-center rounded-sm text-fg-2 outline-none first:mb-2 hover:bg-hover hover:text-fg focus-visible:shadow-focus aria-selected:bg-selection aria-selected:text-fg"
        >
          {icon}
        </button>
      ))}
    </div>
  )
}
