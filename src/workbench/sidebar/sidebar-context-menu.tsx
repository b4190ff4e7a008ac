import type { ReactNode } from 'react'
import { ContextMenu } from '../ui/context-menu'
import { MenuLabel, MenuSeparator } from '../ui/menu'
import { MenuItem } from '../ui/menu-item'

export type MenuEntry =
  | {
      readonly type: 'item'
      readonly label: string
      readonly icon?: ReactNode
      readonly hint?: string // why it is disabled, for example
      readonly disabled?: boolean
      readonly destructive?: boolean
      readonly onSelect: () => void
    }
  | { readonly type: 'separator' }
  | { readonly type: 'label'; readonly label: string }

export interface SidebarMenu {
  readonly x: number
  readonly y: number
  readonly entries: readonly MenuEntry[]
}

/** The menu of every list in the sidebar. The list itself stores which menu is open. */
export function SidebarContextMenu({
  menu,
  onClose,
}: {
  menu: SidebarMenu | null
  onClose: () => void
}) {
  return (
    <ContextMenu at={menu} onClose={onClose} label="Actions">
      <div className="w-58">
        {menu?.entries.map((entry, index) => (
          <Entry key={index} entry={entry} onClose={onClose} />
        ))}
      </div>
    </ContextMenu>
  )
}

function Entry({ entry, onClose }: { entry: MenuEntry; onClose: () => void }) {
  if (entry.type === 'separator') return <MenuSeparator />
  if (entry.type === 'label') return <MenuLabel>{entry.label}</MenuLabel>
  const { type: _, destructive, onSelect, ...item } = entry
  return (
    <MenuItem
      {...item}
      tone={destructive ? 'danger' : 'default'}
      onClick={() => {
        onClose() // before the dialog that the choice may open
        onSelect()
      }}
    />
  )
}
