import { Ellipsis } from 'lucide-react'
import { useState } from 'react'
import { useSession } from '../store/use-session'
import { IconButton } from '../ui/icon-button'
import { LazyOnOpen } from '../ui/lazy-on-open'
import { MenuContent } from '../ui/menu-content'
import { MenuItem } from '../ui/menu-item'
import { Popover, PopoverTrigger } from '../ui/popover'
import { moreEntries } from './more-entries'
import type { ToolProps } from './tool-props'

/** Tools that only some results have a use for. */
export function MoreMenu({ canWrite, ...tool }: ToolProps & { canWrite: boolean }) {
  const [opened, setOpened] = useState<string | null>(null)
  const isPostgres = useSession(({ activeConfig }) => activeConfig?.engine === 'postgres')
  const facts = { ...tool, canWrite, isPostgres }
  const offered = moreEntries.filter(({ isOffered }) => isOffered(facts))
  if (offered.length === 0) return null
  return (
    <>
      <Popover>
        <PopoverTrigger asChild>
          <IconButton variant="plain" label="More">
            <Ellipsis />
          </IconButton>
        </PopoverTrigger>
        <MenuContent aria-label="More" side="top" align="end">
          {offered.map(({ label }) => (
            <MenuItem key={label} label={label} onClick={() => setOpened(label)} />
          ))}
        </MenuContent>
      </Popover>
      {offered.map(({ label, Dialog }) => (
        <LazyOnOpen key={label} open={opened === label}>
          <Dialog
            {...tool}
            open={opened === label}
            onOpenChange={(open) => setOpened(open ? label : null)}
          />
        </LazyOnOpen>
      ))}
    </>
  )
}
