/*
 * Draws the context menu of one row in the key tree. A row may stand for a key, a namespace or
 * both, and gets the group of items for each. Opening a key and scanning a prefix go straight to
 * the session store, while creating and deleting only open a dialog with the path or pattern
 * filled in. Those two also depend on the write gate.
 */
import { Copy, FilePlus, FolderSearch, KeyRound, Trash2 } from 'lucide-react'
import { displayRedisKey, isBinaryKey } from '../../../shared/redis/wire-key'
import { useRedisWriteGate } from '../../store/redis/redis-write-gate'
import { useRedisDialogs } from '../../store/redis/use-redis-dialogs'
import { useSession } from '../../store/use-session'
import { ContextMenu } from '../../ui/context-menu'
import { MenuSeparator } from '../../ui/menu'
import { MenuItem } from '../../ui/menu-item'
import { globEscape } from './glob-escape'
import type { KeyRow } from './key-tree'

export interface KeyRowMenuProps {
  /**
   * Null while the menu is closed; otherwise the row it belongs to and the point where it opens.
   */
  menu: { row: KeyRow; x: number; y: number } | null
  onClose: () => void
}

export function KeyRowMenu({ menu, onClose }: KeyRowMenuProps) {
  // The defaults leave both groups out while no menu is open. With `user` and `user:1` listed, the
  // row `user` has a `meta` and something `below`, so it shows both groups with a separator
  // between them.
  const { meta, below = [], path = '' } = menu?.row.node ?? {}
  return (
    <ContextMenu at={menu} onClose={onClose} label="Actions">
      {/* Each choice closes the menu before it acts: it may open a dialog. */}
      <div className="w-58" onClickCapture={onClose}>
        {meta && (
          <>
            <MenuItem
              icon={<KeyRound />}
              label="Open"
              onClick={() => useSession.getState().openRedisKey(meta.key)}
            />
            <MenuItem
              icon={<Copy />}
              label="Copy key name"
              onClick={() => copy(displayRedisKey(meta.key))}
            />
          </>
        )}
        {meta && below.length > 0 && <MenuSeparator />}
        {below.length > 0 && <NamespaceItems path={path} />}
      </div>
    </ContextMenu>
  )
}

function NamespaceItems({ path }: { path: string }) {
  const { canWrite, reason } = useRedisWriteGate()
  const { open } = useRedisDialogs.getState()
  // Spread into the items that write. Without a reason the `title` is left out altogether instead
  // of being passed as null.
  const refusal = { disabled: !canWrite, ...(reason !== null && { title: reason }) }
  // This return has to stay below the `useRedisWriteGate` hook, since React needs the same hooks
  // on each draw.
  if (isBinaryKey(path)) {
    const why = 'A pattern is a text, and cannot name the bytes of these keys'
    return <MenuItem icon={<Copy />} label="Copy pattern" title={why} disabled />
  }
  // Escaping makes the path match literally, so that only the added star is a wildcard: `a[1]`
  // becomes `a\[1\]:*`.
  const pattern = `${globEscape(path)}:*`
  return (
    <>
      <MenuItem icon={<Copy />} label="Copy pattern" onClick={() => copy(`${path}:*`)} />
      <MenuItem
        icon={<FolderSearch />}
        label="Scan only this prefix"
        onClick={() => useSession.getState().setRedisMatch(pattern)}
      />
      <MenuItem
        icon={<FilePlus />}
        label="New key here…"
        {...refusal}
        onClick={() => open({ kind: 'createKey', initialKey: `${path}:` })}
      />
      <MenuItem
        icon={<Trash2 />}
        label="Delete all under prefix…"
        {...refusal}
        onClick={() => open({ kind: 'deletePattern', initialPattern: pattern })}
      />
    </>
  )
}

/**
 * Callers do not wait for the result. Catching the rejection here keeps a refusal from surfacing
 * as an unhandled one.
 */
function copy(text: string): void {
  navigator.clipboard.writeText(text).catch(() => {}) // the browser may refuse
}
