/*
 * Shows the keyboard shortcuts in a dialog whose parent holds the open state. Sections keeps the
 * search text, has cheatSheetSections pick what matches it for this platform, and hands the result
 * to ShortcutList. The search lives inside the dialog's content, not in ShortcutCheatSheet, so it
 * lasts no longer than that content.
 */
import { useState } from 'react'
import { cheatSheetSections } from '../../../shared/keymap/cheat-sheet-sections'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { EmptyState } from '../../ui/empty-state'
import { SidebarSearch } from '../../ui/sidebar-search'
import { isMac } from '../../ui/shortcut'
import { ShortcutList } from '../../ui/shortcut-list'

export function ShortcutCheatSheet({
  open,
  onOpenChange,
}: {
  open: boolean
  onOpenChange: (open: boolean) => void
}) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-130 grid-rows-[auto_auto_minmax(0,1fr)] overflow-hidden">
        <DialogHeader>
          <DialogTitle>Keyboard shortcuts</DialogTitle>
          <DialogDescription>Every key Ketrel listens for. Press Esc to close.</DialogDescription>
        </DialogHeader>
        <Sections />
      </DialogContent>
    </Dialog>
  )
}

// Mounted anew at each opening, which empties the search.
function Sections() {
  const [search, setSearch] = useState('')
  // Computed from the search at each render and not stored, so the list cannot lag behind the
  // field.
  const sections = cheatSheetSections(search, isMac)
  return (
    <>
      <SidebarSearch value={search} onChange={setSearch} placeholder="Search shortcuts" />
      <div
        tabIndex={0} // the keys scroll it
        className="-mx-2 h-105 overflow-y-auto rounded-sm px-2 outline-none focus-visible:shadow-focus"
      >
        {sections.length === 0 && <EmptyState title="No shortcuts match." />}
        <ShortcutList sections={sections} />
      </div>
    </>
  )
}
