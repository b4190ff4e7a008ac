/*
 * Shows the shortcut list narrowed by a search text. The text is the only state: each render
 * derives the sections from it and the platform, so list and search can't disagree. When no
 * section is left, a line saying so appears under the empty list.
 */
import { useState } from 'react'
import { cheatSheetSections } from '../../shared/keymap/cheat-sheet-sections'
import { isMac } from '../ui/shortcut'
import { ShortcutList } from '../ui/shortcut-list'
import { SidebarSearch } from '../ui/sidebar-search'

/** Every shortcut of the workbench, to be found and read. */
export function KeymapSection() {
  const [search, setSearch] = useState('')
  const sections = cheatSheetSections(search, isMac)
  return (
    <div className="flex flex-col gap-4">
      <SidebarSearch
        value={search}
        onChange={setSearch}
        placeholder="Search shortcuts…"
        ariaLabel="Search shortcuts"
      />
      <div>
        <ShortcutList sections={sections} />
        {sections.length === 0 && <p className="py-2">No shortcuts match.</p>}
        <p className="text-12 text-fg-2">Shortcuts can&apos;t be changed yet.</p>
      </div>
    </div>
  )
}
