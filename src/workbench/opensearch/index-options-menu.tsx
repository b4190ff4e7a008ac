/*
 * Offers the actions and switches that concern the index list as a whole, in a menu behind an icon
 * button. The actions go to the session store, while the two switches report to the parent, which
 * owns their values and passes them back as props. Only the entry for a new index depends on write
 * access.
 */
import { Plus, RefreshCw, Search, SlidersHorizontal, SquareTerminal, Table2 } from 'lucide-react'
import type { MouseEvent } from 'react'
import { useOsWriteAccess } from '../store/opensearch/os-write-access'
import { useSession } from '../store/use-session'
import { IconButton } from '../ui/icon-button'
import { MenuSeparator } from '../ui/menu'
import { MenuContent } from '../ui/menu-content'
import { MenuItem } from '../ui/menu-item'
import { Popover, PopoverTrigger } from '../ui/popover'

export interface IndexOptionsMenuProps {
  /**
   * When undefined, the search entry is left out.
   */
  pattern: string | undefined // matches all indexes in the list
  /**
   * Shown as the hint beside the search entry.
   */
  found: number
  /**
   * At zero the hint is left out instead of showing a 0.
   */
  systemCount: number
  showSystem: boolean
  grouped: boolean
  onShowSystem: (showSystem: boolean) => void
  onGrouped: (grouped: boolean) => void
}

export function IndexOptionsMenu({
  pattern,
  found,
  systemCount,
  showSystem,
  grouped,
  onShowSystem,
  onGrouped,
}: IndexOptionsMenuProps) {
  // The reason becomes the tooltip of the new index entry; null is turned into undefined there,
  // which means no title.
  const { canWrite, reason } = useOsWriteAccess()
  // Read once per render without subscribing, so changes in the session do not render the menu
  // again. That suffices because only functions are taken from it.
  const { openOsSearch, openOsSql, openOsConsole, openOsNewIndex, refreshOsOverview } =
    useSession.getState()

  // Wraps the choice of a switch. Preventing the click's default asks the menu to stay open, so
  // both switches can be set in one visit; the other entries leave the default alone.
  const keepingOpen = (choose: () => void) => (event: MouseEvent) => {
    event.preventDefault()
    choose()
  }

  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton variant="plain" label="Index options" active={showSystem}>
          <SlidersHorizontal />
        </IconButton>
      </PopoverTrigger>
      <MenuContent aria-label="Index options" align="end">
        {pattern !== undefined && (
          <MenuItem
            icon={<Search />}
            label={`Search ${pattern}`}
            hint={found}
            onClick={() => openOsSearch(pattern)}
          />
        )}
        <MenuItem icon={<Table2 />} label="Open SQL canvas" hint="_sql" onClick={openOsSql} />
        <MenuItem
          icon={<SquareTerminal />}
          label="Open console"
          hint="REST"
          onClick={openOsConsole}
        />
        <MenuItem
          icon={<Plus />}
          label="New index…"
          disabled={!canWrite}
          title={reason ?? undefined}
          onClick={openOsNewIndex}
        />
        <MenuItem icon={<RefreshCw />} label="Refresh" onClick={() => void refreshOsOverview()} />
        <MenuSeparator />
        <MenuItem
          label="Show system indices"
          checked={showSystem}
          {...(systemCount > 0 && { hint: systemCount })}
          onClick={keepingOpen(() => onShowSystem(!showSystem))}
        />
        <MenuItem
          label="Group rolling indices"
          checked={grouped}
          onClick={keepingOpen(() => onGrouped(!grouped))}
        />
      </MenuContent>
    </Popover>
  )
}
