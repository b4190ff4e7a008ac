/*
 * Draws the top strip of the Redis sidebar: what server is connected, the menu for switching its
 * database, and the refresh button. Both components read the overview from the session store, and
 * each has a fallback for the time before it arrives. Nothing is kept locally: refreshing and
 * choosing a database both go through store actions, and the strip redraws when the store changes.
 */
import { ChevronDown, RefreshCw } from 'lucide-react'
import { counted } from '../../../shared/plural'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { IconButton } from '../../ui/icon-button'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Popover, PopoverTrigger } from '../../ui/popover'
import { refreshKeys } from './refresh-keys'

/**
 * Redis has 16 databases by default, so the menu offers that many until the overview tells the
 * real count.
 */
const USUAL_DATABASES = 16

/** The server, and which of its databases is listed below. */
export function ServerHeader() {
  const overview = useSession((session) => session.redisOverview)
  const isLoading = useSession((session) => session.redisLoading)
  // Without an overview this stays empty rather than becoming a text, which lets the ?? below fall
  // back to "connecting…".
  const facts = overview && `${overview.redisVersion} · ${overview.role}`
  return (
    <header className="flex h-9 shrink-0 items-center gap-1 pr-2 pl-3.5">
      <h2 className="font-semibold">Redis</h2>
      <span
        title={overview ? `${facts} · ${overview.mode}` : undefined}
        className="mr-auto ml-1 truncate text-12 text-fg-2"
      >
        {facts ?? 'connecting…'}
      </span>
      <DatabaseMenu />
      <IconButton
        variant="plain"
        label="Refresh keys"
        title="Refresh"
        disabled={isLoading}
        onClick={refreshKeys}
      >
        <RefreshCw className={cn(isLoading && 'animate-spin')} />
      </IconButton>
    </header>
  )
}

function DatabaseMenu() {
  const db = useSession((session) => session.redisDb)
  const overview = useSession((session) => session.redisOverview)
  const count = overview?.dbCount ?? USUAL_DATABASES
  // Without an overview the Map is built from undefined, which gives an empty Map. A count of 1
  // disables the button and hides its arrow.
  const keysIn = new Map(overview?.keyspace.map((entry) => [entry.db, entry.keys]))
  // A database without an entry counts as empty, unless the overview says that the keyspace is
  // unknown; then no hint is given.
  const emptyHint = overview?.isKeyspaceUnknown ? undefined : 'empty'
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button
          type="button"
          variant="ghost"
          size="sm"
          disabled={count <= 1}
          aria-label={`Database db${db} — switch database`}
          title={count > 1 ? 'Switch database (SELECT)' : 'This server has one database'}
          className="shrink-0 gap-1 px-1.5 tabular-nums"
        >
          db{db}
          {count > 1 && <ChevronDown className="size-3" />}
        </Button>
      </PopoverTrigger>
      <MenuContent aria-label="Databases" align="end" className="min-w-48">
        {Array.from({ length: count }, (_, choice) => {
          // With a keyspace of db 0 holding 3 keys, choice 0 finds 3 and choice 1 finds undefined,
          // so it gets the hint for empty. Testing for undefined keeps a count of 0 apart from a
          // missing entry.
          const keys = keysIn.get(choice)
          return (
            <MenuItem
              key={choice}
              label={`db${choice}`}
              hint={keys === undefined ? emptyHint : counted(keys, 'key')}
              checked={choice === db}
              onClick={() => choice !== db && useSession.getState().setRedisDb(choice)}
            />
          )
        })}
      </MenuContent>
    </Popover>
  )
}
