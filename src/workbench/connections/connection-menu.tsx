/*
 * Offers the actions for one saved connection in a context menu: opening its database memory,
 * editing it and duplicating it. The caller owns the state: it passes the connection with the
 * place of the menu, or null for no menu, and clears it in onClose.
 */
import { Bookmark, Copy, Pencil } from 'lucide-react'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { useMemory } from '../store/ai/memory/use-memory'
import { connectionLabel } from '../store/presentation/connection-label'
import { usePresenting } from '../store/presentation/use-presenting'
import { useSession } from '../store/use-session'
import { ContextMenu } from '../ui/context-menu'
import { MenuItem } from '../ui/menu-item'
import { duplicateConnection } from './duplicate-connection'

/**
 * The connection and the position travel as one value, so the menu cannot be open without knowing
 * what it acts on.
 */
export interface ConnectionMenuPlace {
  readonly connection: ConnectionConfig
  readonly x: number
  readonly y: number
}

/** What can be done with a saved connection that is not open. */
export function ConnectionMenu({
  menu,
  onClose,
}: {
  menu: ConnectionMenuPlace | null
  onClose: () => void
}) {
  const presenting = usePresenting()
  // The click is caught on its way down, so onClose runs before the item's own handler. That
  // handler still has the menu of this drawing, even though the caller may have set it to null by
  // then.
  return (
    <ContextMenu at={menu} onClose={onClose} label="Actions">
      {/* Each choice closes the menu before it acts: it may open a dialog. */}
      {menu && (
        <div className="w-58" onClickCapture={onClose}>
          <MenuItem
            icon={<Bookmark />}
            label="Database memory…"
            onClick={() => {
              const { connection } = menu
              useMemory.getState().open(connection.id, connectionLabel(presenting, connection))
            }}
          />
          <MenuItem
            icon={<Pencil />}
            label="Edit"
            onClick={() => void useSession.getState().editConnection(menu.connection.id)}
          />
          <MenuItem
            icon={<Copy />}
            label="Duplicate"
            onClick={() => void duplicateConnection(menu.connection)}
          />
        </div>
      )}
    </ContextMenu>
  )
}
