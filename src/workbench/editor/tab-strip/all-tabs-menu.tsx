import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { Input } from '../../ui/input'
import { Menu } from '../../ui/menu'
import { MenuItem } from '../../ui/menu-item'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover'
import { TabIcon } from './tab-icon'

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
      <PopoverContent align="end" className="flex max-h-96 flex-col p-0">
        <TabSearch ids={ids} shownId={shownId} onDone={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  )
}

function TabSearch({ ids, shownId, onDone }: AllTabsMenuProps & { onDone: () => void }) {
  const [query, setQuery] = useState('')
  const { tabs, setActiveTab } = useSession.getState()
  const wanted = query.trim().toLowerCase()
  const listed = ids.flatMap((id) => tabs.find((tab) => tab.id === id) ?? [])
  const found = listed.filter(({ title }) => title.toLowerCase().includes(wanted))

  function choose(id: string | undefined) {
    if (id === undefined) return
    setActiveTab(id)
    onDone()
  }

  return (
    <form
      className="flex min-h-0 flex-col"
      onSubmit={(event) => {
        event.preventDefault()
        choose(found[0]?.id)
      }}
    >
      <div className="border-b border-line p-2">
        <Input
          aria-label="Search tabs"
          placeholder="Search tabs"
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
      </div>
      <Menu aria-label="Open tabs" className="min-h-0 overflow-y-auto">
        {found.map(({ id, title, kind }) => (
          <MenuItem
            key={id}
            icon={<TabIcon kind={kind} />}
            label={title}
            checked={id === shownId}
            onClick={() => choose(id)}
          />
        ))}
        {found.length === 0 && <p className="px-2 py-1 text-12 text-fg-2">No tab has this name.</p>}
      </Menu>
    </form>
  )
}
