/*
 * Offers the actions on an open key: copying its name or value, opening redis-cli, renaming and
 * duplicating. The last two open a shared dialog and give it a callback; once that is called with
 * the new name, the session is told what changed, so its list of keys and open views can follow.
 * Copying a value respects the mask of presentation mode.
 */
import { Copy, CopyPlus, EllipsisVertical, Pencil, SquareTerminal } from 'lucide-react'
import { prettyJson } from '../../../shared/json-text'
import type { RedisKeyValue } from '../../../shared/redis/records'
import { displayRedisKey } from '../../../shared/redis/wire-key'
import { useRedisDialogs } from '../../store/redis/use-redis-dialogs'
import { useSession } from '../../store/use-session'
import { IconButton } from '../../ui/icon-button'
import { MenuSeparator } from '../../ui/menu'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Popover, PopoverTrigger } from '../../ui/popover'
import { cellText } from './cell-text'
import type { KeyViewModel } from './key-model'

export interface KeyMenuProps {
  keyName: string
  db: number
  data: RedisKeyValue | null
  model: KeyViewModel | null
  masked: string | null // what presentation mode shows in place of the value
  canWrite: boolean
}

export function KeyMenu({ keyName, db, data, model, masked, canWrite }: KeyMenuProps) {
  // Null disables the menu item. An empty string is a value too, and can be copied.
  const value = model && copiedValue(model, masked)
  // Read without subscribing: the menu needs the session's actions, not a new render at each
  // change.
  const session = useSession.getState()

  function ask(mode: 'rename' | 'copy') {
    const onDone = (newKey: string) => {
      // Has to come first: after the rename or the addition it would take away the new entry.
      session.redisKeysRemoved([newKey], db) // it may have been replaced
      if (mode === 'rename') return session.redisKeyRenamed(keyName, newKey, db)
      // The defaults only serve the destructuring. Without data the duplicate is not added to the
      // list, just opened.
      const { type = 'unknown', ttlMs = null } = data ?? {}
      if (data) session.redisKeyAdded({ key: newKey, type, ttlMs, sizeBytes: null }, db)
      session.openRedisKey(newKey, db)
    }
    useRedisDialogs.getState().open({ kind: 'renameOrCopy', mode, keyName, db, onDone })
  }

  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton variant="plain" label="Key actions">
          <EllipsisVertical />
        </IconButton>
      </PopoverTrigger>
      <MenuContent aria-label="Key actions" align="end">
        <MenuItem
          icon={<Copy />}
          label="Copy key name"
          onClick={() => copy(displayRedisKey(keyName))}
        />
        <MenuItem
          icon={<Copy />}
          label="Copy value"
          disabled={value === null}
          onClick={() => copy(value ?? '')}
        />
        <MenuItem
          icon={<SquareTerminal />}
          label="Open redis-cli"
          onClick={() => session.openRedisCli()}
        />
        <>
          <MenuSeparator />
          <MenuItem
            icon={<Pencil />}
            label="Rename…"
            disabled={!canWrite}
            onClick={() => ask('rename')}
          />
          <MenuItem
            icon={<CopyPlus />}
            label="Duplicate…"
            disabled={!canWrite}
            onClick={() => ask('copy')}
          />
        </>
      </MenuContent>
    </Popover>
  )
}

/**
 * Gives the text that the menu copies, or null for kinds without a single text, such as tables and
 * large values. JSON is copied formatted, and in full even where the view shows only its
 * beginning.
 */
function copiedValue(model: KeyViewModel, masked: string | null): string | null {
  // The mask wins over the stored value, so copying does not reveal what the screen hides.
  if (model.kind === 'string') return masked ?? cellText(model.cell)
  if (model.kind !== 'json') return null
  const text = masked ?? model.text
  return prettyJson(text) ?? text
}

function copy(text: string): void {
  navigator.clipboard.writeText(text).catch(() => {}) // the browser may refuse
}
