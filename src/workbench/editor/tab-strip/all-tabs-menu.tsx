/*
 * Shows the number of tabs in one strip on a button, which opens a searchable list of their
 * titles. Choosing a title makes that tab the active one in the session store and then closes the
 * popover, whose open state is kept here and not in the store.
 */
import { Check, ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover'
import { SearchList } from '../../ui/search-list'
import { TabIcon } from './tab-icon'
import { tabsById } from './tabs-by-id'

export interface AllTabsMenuProps {
  ids: readonly string[] // of one strip
  shownId: string | undefined
}

/** All tabs by name, for when not all of them can be seen. */
export function AllTabsMenu({ ids, shownId }: AllTabsMenuProps) {
  const [open, setOpen] = useState(false)
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button type="button" variant="ghost" size="pill" title="All open tabs">
          {ids.length}
          <ChevronDown className="size-3" />
        </Button>
      </PopoverTrigger>
      <PopoverContent aria-label="Open tabs" align="end" className="p-0">
        <TabSearch ids={ids} shownId={shownId} onDone={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  )
}

function TabSearch({ ids, shownId, onDone }: AllTabsMenuProps & { onDone: () => void }) {
  // Read without subscribing, so a change in the store alone does not draw this list again; a new
  // render reads the tabs afresh. An id that has no tab in the store is left out of the items, not
  // shown as an empty row.
  const { tabs, setActiveTab } = useSession.getState()
  return (
    <SearchList
      items={ids.flatMap((id) => tabsById(tabs).get(id) ?? [])}
      textOf={({ title }) => title}
      isChosen={({ id }) => id === shownId}
      onChoose={({ id }) => {
        setActiveTab(id)
        onDone()
      }}
      label="Search tabs"
      placeholder="Search tabs"
      empty="No tab has this name."
      maxHeight={320}
    >
      {({ id, kind, title }) => (
        <>
          {id === shownId ? <Check /> : <TabIcon kind={kind} className="opacity-70" />}
          <span className="truncate">{title}</span>
        </>
      )}
    </SearchList>
  )
}
