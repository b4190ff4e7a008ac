// What a Redis connection shows before a key is opened: the server in figures, and its databases.

import { ChartPie, Radio, RefreshCw, Server, SquareTerminal, Timer } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { RedisOverview } from '../../../shared/redis/records'
import { counted } from '../../../shared/plural'
import { useRedisDialogs } from '../../store/redis/use-redis-dialogs'
import { redisScope } from '../../store/redis/redis-scope'
import { useSession } from '../../store/use-session'
import { cn } from '../../ui/cn'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { EmptyState } from '../../ui/empty-state'
import { IconButton } from '../../ui/icon-button'
import { Loading } from '../../ui/loading'
import { Pill } from '../../ui/pill'
import { SectionHeading } from '../../ui/section-heading'
import { Segmented } from '../../ui/segmented'
import { StatTile } from '../../ui/stat-tile'
import { useNow } from '../../ui/use-now'
import { ViewFooter } from '../../ui/view-footer'
import { ViewTitle } from '../../ui/view-title'
import { ViewToolbar } from '../../ui/view-toolbar'
import { ago } from '../time-texts'
import { serverFigures, totalsOf } from './server-figures'

export function RedisHomeView() {
  const overview = useSession((session) => session.redisOverview)
  return (
    <div data-redis-home="" className="@container/home flex min-h-0 min-w-0 flex-1 flex-col">
      <HomeToolbar overview={overview} />
      {overview ? <Figures overview={overview} /> : <NoOverview />}
      <HomeFooter overview={overview} />
    </div>
  )
}

function HomeToolbar({ overview }: { overview: RedisOverview | null }) {
  const isLoading = useSession((session) => session.redisLoading)
  const session = useSession.getState()
  return (
    <ViewToolbar>
      <ViewTitle
        title="Overview"
        meta={overview ? `Redis ${overview.redisVersion}` : 'connecting…'}
      />
      <span className="ml-auto" />
      {SCREENS.map(({ label, Icon, open }) => (
        <ScreenPill key={open} label={label} icon={<Icon />} onClick={() => session[open]()} />
      ))}
      <ScreenPill
        label="Pub/sub"
        icon={<Radio />}
        onClick={() => useRedisDialogs.getState().open({ kind: 'subscribe' })}
      />
      <IconButton
        variant="plain"
        label="Refresh overview"
        disabled={isLoading}
        onClick={() => void session.refreshRedisOverview()}
      >
        <RefreshCw className={cn(isLoading && 'animate-spin')} />
      </IconButton>
    </ViewToolbar>
  )
}

const SCREENS = [
  { label: 'Open redis-cli', Icon: SquareTerminal, open: 'openRedisCli' },
  { label: 'Memory analyzer', Icon: ChartPie, open: 'openRedisAnalyze' },
  { label: 'Slowlog', Icon: Timer, open: 'openRedisSlowlog' },
  { label: 'Server', Icon: Server, open: 'openRedisServer' },
] as const

/** Opens one of the server's screens. In a narrow window, only its icon is left. */
function ScreenPill({
  label,
  icon,
  onClick,
}: {
  label: string
  icon: React.ReactNode
  onClick: () => void
}) {
  return (
    <Pill title={label} onClick={onClick} className="@max-[760px]/home:px-1.25">
      {icon} <span className="@max-[760px]/home:sr-only">{label}</span>
    </Pill>
  )
}

function NoOverview() {
  const isLoading = useSession((session) => session.redisLoading)
  if (isLoading) return <Loading>Loading server info…</Loading>
  return (
    <EmptyState
      title="No server info yet"
      hint="INFO server / replication / keyspace is read when the connection opens."
    />
  )
}

function Figures({ overview }: { overview: RedisOverview }) {
  const db = useSession((session) => session.redisDb)
  const { keyspace } = overview
  const selected = keyspace.findIndex((entry) => entry.db === db)
  return (
    <div className="flex min-h-0 flex-1 flex-col gap-4 overflow-y-auto bg-background pt-4">
      <div className="grid shrink-0 grid-cols-[repeat(auto-fill,minmax(150px,1fr))] gap-2 px-4">
        {serverFigures(overview, db).map((figure) => (
          <StatTile key={figure.label} {...figure} />
        ))}
      </div>
      <div className="flex min-h-40 flex-1 flex-col">
        <div className="px-4">
          <SectionHeading>Keyspace</SectionHeading>
        </div>
        <DataTable
          ariaLabel="Keyspace per database"
          columns={KEYSPACE_COLUMNS}
          rows={keyspace}
          rowKey={(entry) => entry.db}
          rowNumbers={false}
          selectedIndex={selected < 0 ? null : selected}
          onSelect={(entry) => {
            if (entry.db !== db) useSession.getState().setRedisDb(entry.db)
          }}
          empty={
            overview.isKeyspaceUnknown
              ? 'This account may not ask how many keys there are (INFO).'
              : 'No keys in any database'
          }
          className="border-t border-line"
        />
      </div>
    </div>
  )
}

type KeyspaceEntry = RedisOverview['keyspace'][number]

const KEYSPACE_COLUMNS: readonly DataTableColumn<KeyspaceEntry>[] = [
  { key: 'db', label: 'Database', width: 110, render: ({ db }) => `db${db}` },
  {
    key: 'keys',
    label: 'Keys',
    width: 110,
    align: 'right',
    render: ({ keys }) => keys.toLocaleString(),
  },
  {
    key: 'expires',
    label: 'With TTL',
    width: 110,
    align: 'right',
    render: ({ expires }) => expires.toLocaleString(),
  },
  {
    key: 'share',
    label: 'TTL share',
    width: 90,
    align: 'right',
    render: ({ keys, expires }) => (keys > 0 ? `${((expires / keys) * 100).toFixed(1)}%` : '—'),
  },
  { key: 'rest', label: '', render: () => '' },
]

const REFRESH_CHOICES = [
  { value: '0', label: 'Off' },
  { value: '5', label: '5s' },
  { value: '30', label: '30s' },
]

function HomeFooter({ overview }: { overview: RedisOverview | null }) {
  const readAt = useSession((session) => session.redisOverviewAt)
  const scope = useSession(redisScope)
  const now = useNow(5_000)
  const [seconds, setSeconds] = useState('0')
  useEffect(() => {
    if (seconds === '0') return
    const refresh = () => void useSession.getState().refreshRedisOverview()
    const timer = setInterval(refresh, Number(seconds) * 1_000)
    return () => clearInterval(timer)
  }, [seconds])
  return (
    <ViewFooter className="pr-2">
      <span className="mr-auto truncate tabular-nums">
        {overview && !overview.isKeyspaceUnknown
          ? `${counted(overview.keyspace.length, 'database')} · ${totalsOf(overview).keys.toLocaleString()} keys${scope}`
          : '—'}
        {readAt !== null && ` · updated ${ago(readAt, Math.max(now, readAt))}`}
      </span>
      <span className="@max-[460px]/home:sr-only">Auto-refresh</span>
      <Segmented
        ariaLabel="Auto-refresh interval"
        variant="track"
        options={REFRESH_CHOICES}
        value={seconds}
        onChange={setSeconds}
      />
    </ViewFooter>
  )
}
