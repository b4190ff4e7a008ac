// The application's preferences. Every change takes effect at once, so there is nothing to save or cancel.

import { X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useSession } from '../store/use-session'
import { EmptyState } from '../ui/empty-state'
import { takeIdleFocus } from '../ui/focus-work'
import { IconButton } from '../ui/icon-button'
import { sidebarRowClass } from '../ui/sidebar-row-class'
import { SidebarSearch, SidebarSearchRow } from '../ui/sidebar-search'
import { ViewTitle } from '../ui/view-title'
import { ViewToolbar } from '../ui/view-toolbar'
import { useChosenSection } from '../store/open-settings-section'
import { SETTINGS_SECTIONS, sectionMatches } from './settings-sections'

/**
 * The chosen section lives in a store and is read by id, while the search text is local state and
 * starts empty with each mount. Everything shown is derived from these two during render.
 */
export function SettingsCanvas() {
  const chosenId = useChosenSection(({ id }) => id)
  const closePage = useSession((session) => session.closePage)
  const [search, setSearch] = useState('')
  const found = SETTINGS_SECTIONS.filter((section) => sectionMatches(section, search))
  // When the search hides the chosen section, the first match is shown instead, but the stored id
  // stays as it was. With 'ai' chosen, typing "csv" shows the table section, and clearing the box
  // brings AI back. Without a match this is undefined, which leads to the empty state.
  const active = found.find(({ id }) => id === chosenId) ?? found[0]
  // Attached to the active row alone. The effect below has no dependencies, so it takes the focus
  // once after mounting; running it again on each change of the active row could disturb typing in
  // the search box.
  const activeRow = useRef<HTMLButtonElement>(null)
  // Focuses the section and not the search box, where Escape would not close the settings.
  useEffect(() => takeIdleFocus(activeRow.current), [])

  // The pane is keyed by the section's id, so going to another section mounts a new scroll
  // container that starts at the top, with fresh local state in the section.
  return (
    <div className="flex min-h-0 flex-1">
      {/* Has the background of the window's frame, and covers the line at the top of the main area. */}
      <nav
        aria-label="Settings sections"
        className="-mt-px w-50 shrink-0 overflow-auto border-r border-line bg-frame pt-px"
      >
        <SidebarSearchRow>
          <SidebarSearch value={search} onChange={setSearch} placeholder="Search settings…" />
        </SidebarSearchRow>
        <div className="px-2 py-1">
          {found.map(({ id, label, Icon }) => (
            <button
              key={id}
              ref={id === active?.id ? activeRow : undefined}
              type="button"
              data-work={id === active?.id ? '' : undefined}
              aria-current={id === active?.id ? 'page' : undefined}
              onClick={() => useChosenSection.setState({ id })}
              className={sidebarRowClass(id === active?.id)}
            >
              <Icon />
              <span className="truncate">{label}</span>
            </button>
          ))}
        </div>
      </nav>
      <section aria-label="Settings" className="flex min-w-0 flex-1 flex-col">
        <ViewToolbar>
          <ViewTitle title={active?.label ?? 'Settings'} />
          <IconButton
            label="Close settings"
            title="Close (Esc)"
            variant="plain"
            className="ml-auto"
            onClick={closePage}
          >
            <X />
          </IconButton>
        </ViewToolbar>
        {active ? (
          <div
            key={active.id}
            className="min-h-0 flex-1 [scrollbar-gutter:stable] overflow-auto px-8 py-5"
          >
            <div className="mx-auto max-w-143">
              <active.Section />
            </div>
          </div>
        ) : (
          <EmptyState title="No settings match" hint={`Nothing matches "${search}".`} />
        )}
      </section>
    </div>
  )
}
