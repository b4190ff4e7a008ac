/*
 * Builds the popover menu of the Redis sidebar from three groups: screens to open, the type
 * filter, and actions on keys. The groups share no state of their own; they read the session store
 * and call its actions, while dialogs are opened through a separate store. Actions that write are
 * governed by the write gate, which also supplies the reason shown when they are refused.
 */
import {
  ChartPie,
  KeyRound,
  ListChecks,
  Radio,
  RefreshCw,
  Server,
  SlidersHorizontal,
  SquareTerminal,
  Timer,
  Trash2,
} from 'lucide-react'
import { keyeventPattern } from '../../../shared/redis/keyevent-pattern'
import { useRedisWriteGate } from '../../store/redis/redis-write-gate'
import { useRedisDialogs } from '../../store/redis/use-redis-dialogs'
import { useSession } from '../../store/use-session'
import { IconButton } from '../../ui/icon-button'
import { MenuLabel, MenuSeparator } from '../../ui/menu'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Popover, PopoverTrigger } from '../../ui/popover'
import { refreshKeys } from './refresh-keys'
import { TYPE_FILTERS } from './type-filters'

/** The way into everything beside the keys, and what the list of keys can do. */
export function ToolsMenu() {
  // Bulk mode and a type filter both change the list of keys, so either one marks the button as
  // active and can be noticed while the menu is closed.
  const isBulk = useSession((session) => session.redisBulkMode)
  const isFiltered = useSession((session) => session.redisTypeFilter !== null)
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton variant="plain" label="Redis tools" active={isBulk || isFiltered}>
          <SlidersHorizontal />
        </IconButton>
      </PopoverTrigger>
      <MenuContent aria-label="Redis tools" align="end" className="min-w-56">
        <ScreenItems />
        <TypeItems />
        <MenuSeparator />
        <KeyItems isBulk={isBulk} />
      </MenuContent>
    </Popover>
  )
}

/**
 * Each open is the name of a session action that is called without arguments. The const assertion
 * keeps these names as literal types, so a misspelt one fails to compile where the session is
 * indexed with it.
 */
const SCREENS = [
  { label: 'redis-cli', Icon: SquareTerminal, open: 'openRedisCli' },
  { label: 'Server info', Icon: Server, open: 'openRedisServer' },
  { label: 'Memory analyzer', Icon: ChartPie, open: 'openRedisAnalyze' },
  { label: 'Slowlog', Icon: Timer, open: 'openRedisSlowlog' },
] as const

function ScreenItems() {
  // A plain read, not a subscription: changes in the store do not redraw these items. The events
  // item builds its pattern from the database number found in this read.
  const session = useSession.getState()
  return (
    <>
      {SCREENS.map(({ label, Icon, open }) => (
        <MenuItem key={open} icon={<Icon />} label={label} onClick={() => session[open]()} />
      ))}
      <MenuItem
        icon={<Radio />}
        label="Pub/sub subscribe…"
        onClick={() => useRedisDialogs.getState().open({ kind: 'subscribe' })}
      />
      <MenuItem
        icon={<Radio />}
        label="Keyspace events tail"
        onClick={() => session.openRedisPubsub(keyeventPattern(session.redisDb), true)}
      />
    </>
  )
}

function TypeItems() {
  // No filter is null, which equals the type of the "All types" entry, so that entry is checked
  // then.
  const chosen = useSession((session) => session.redisTypeFilter)
  return (
    <>
      <MenuLabel>Type</MenuLabel>
      {TYPE_FILTERS.map(({ label, type }) => (
        <MenuItem
          key={label}
          label={label}
          checked={type === chosen}
          onClick={() => useSession.getState().setRedisTypeFilter(type)}
        />
      ))}
    </>
  )
}

function KeyItems({ isBulk }: { isBulk: boolean }) {
  const { canWrite, editMode, reason } = useRedisWriteGate()
  const { open } = useRedisDialogs.getState()
  // Spread into each item that writes. A title and a hint are added only when there is a reason:
  // "edit mode" if that is off, "read-only" if it is on and writing is still refused. Bulk select
  // sets disabled again after the spread, so a mode that is already on can be left even when
  // writing is not allowed.
  const refused = {
    disabled: !canWrite,
    ...(reason !== null && { title: reason, hint: editMode ? 'read-only' : 'edit mode' }),
  }
  return (
    <>
      <MenuItem
        icon={<KeyRound />}
        label="New key…"
        {...refused}
        onClick={() => open({ kind: 'createKey', initialKey: '' })}
      />
      <MenuItem
        icon={<Trash2 />}
        label="Delete keys matching…"
        {...refused}
        onClick={() => {
          // Read at the click, so the dialog starts with the pattern by which the list is narrowed
          // at that moment, or with an empty text if there is none.
          const initialPattern = useSession.getState().redisMatch ?? ''
          open({ kind: 'deletePattern', initialPattern })
        }}
      />
      <MenuItem
        icon={<ListChecks />}
        label="Bulk select"
        checked={isBulk}
        {...refused}
        disabled={!canWrite && !isBulk}
        onClick={() => useSession.getState().toggleRedisBulkMode()}
      />
      <MenuItem icon={<RefreshCw />} label="Rescan keyspace" onClick={refreshKeys} />
    </>
  )
}
