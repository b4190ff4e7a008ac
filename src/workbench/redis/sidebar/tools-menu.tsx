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
import { hasRedisDialog } from '../dialogs/redis-dialogs'
import { hasRedisView } from '../redis-views'
import { refreshKeys } from './refresh-keys'
import { TYPE_FILTERS } from './type-filters'

/** The way into everything beside the keys, and what the list of keys can do. */
export function ToolsMenu() {
  const isBulk = useSession((session) => session.redisBulkMode)
  const isFiltered = useSession((session) => session.redisTypeFilter !== null)
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton variant="plain" label="Redis tools" active={isBulk || isFiltered}>
          <SlidersHorizontal />
        </IconButton>
      </PopoverTrigger>
      <MenuContent aria-label="Redis tools" align="end" className="w-56">
        <ScreenItems />
        <TypeItems />
        <MenuSeparator />
        <KeyItems isBulk={isBulk} />
      </MenuContent>
    </Popover>
  )
}

const SCREENS = [
  { kind: 'redis-cli', label: 'redis-cli', Icon: SquareTerminal, open: 'openRedisCli' },
  { kind: 'redis-server', label: 'Server info', Icon: Server, open: 'openRedisServer' },
  { kind: 'redis-analyze', label: 'Memory analyzer', Icon: ChartPie, open: 'openRedisAnalyze' },
  { kind: 'redis-slowlog', label: 'Slowlog', Icon: Timer, open: 'openRedisSlowlog' },
] as const

function ScreenItems() {
  const session = useSession.getState()
  return (
    <>
      {SCREENS.filter(({ kind }) => hasRedisView(kind)).map(({ kind, label, Icon, open }) => (
        <MenuItem key={kind} icon={<Icon />} label={label} onClick={() => session[open]()} />
      ))}
      {hasRedisDialog('subscribe') && (
        <MenuItem
          icon={<Radio />}
          label="Pub/sub subscribe…"
          onClick={() => useRedisDialogs.getState().open({ kind: 'subscribe' })}
        />
      )}
      {hasRedisView('redis-pubsub') && (
        <MenuItem
          icon={<Radio />}
          label="Keyspace events tail"
          onClick={() => session.openRedisPubsub(keyeventPattern(session.redisDb), true)}
        />
      )}
    </>
  )
}

function TypeItems() {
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
  const refused = {
    disabled: !canWrite,
    ...(reason !== null && { title: reason, hint: editMode ? 'read-only' : 'edit mode' }),
  }
  return (
    <>
      {hasRedisDialog('createKey') && (
        <MenuItem
          icon={<KeyRound />}
          label="New key…"
          {...refused}
          onClick={() => open({ kind: 'createKey', initialKey: '' })}
        />
      )}
      {hasRedisDialog('deletePattern') && (
        <MenuItem
          icon={<Trash2 />}
          label="Delete keys matching…"
          {...refused}
          onClick={() => {
            const initialPattern = useSession.getState().redisMatch ?? ''
            open({ kind: 'deletePattern', initialPattern })
          }}
        />
      )}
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
