// The commands that kept a Redis server busy the longest, as the server itself logs them.

import { useMemo, useState } from 'react'
import { errorText } from '../../../shared/errors/error-text'
import { counted } from '../../../shared/plural'
import type { RedisSlowlogEntry } from '../../../shared/redis/records'
import { ipc } from '../../base/ipc'
import { useShownError } from '../../store/presentation/use-shown-error'
import { useRedisWriteGate } from '../../store/redis/redis-write-gate'
import { usePresenting } from '../../store/presentation/use-presenting'
import { useSession } from '../../store/use-session'
import { ConfirmDialog } from '../../ui/confirm-dialog'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { EmptyState } from '../../ui/empty-state'
import { Loading } from '../../ui/loading'
import { Notice } from '../../ui/notice'
import { Pill } from '../../ui/pill'
import { RefreshButton } from '../../ui/refresh-button'
import { useReading } from '../../ui/use-reading'
import { ViewFooter } from '../../ui/view-footer'
import { ViewTitle } from '../../ui/view-title'
import { ViewToolbar } from '../../ui/view-toolbar'
import type { RedisTab } from '../redis-views'
import { useInspectedRow, type InspectedFacts } from '../use-inspected-row'
import { commandStart, formatLogTime, formatMicroseconds } from './slowlog-texts'

const MOST_ENTRIES = 128
const NO_ENTRIES: readonly RedisSlowlogEntry[] = []

export function RedisSlowlogView({ tab: { id } }: { tab: RedisTab }) {
  const { data, error, isLoading, readAt, reload } = useReading('slowlog', () =>
    ipc.redis.slowlog(MOST_ENTRIES),
  )
  const presenting = usePresenting()
  const entries = useMemo(() => {
    // Whose command it was, and what it was about, is not for an audience.
    const hidden = ({ client, argv }: RedisSlowlogEntry) => ({
      client: client && '•••',
      argv: argv.map((word, index) => (index === 0 ? word : '•••')),
    })
    const shown = presenting ? data?.map((entry) => ({ ...entry, ...hidden(entry) })) : data
    return shown ?? NO_ENTRIES
  }, [data, presenting])
  const { canWrite } = useRedisWriteGate()
  const isCluster = useSession(({ redisOverview }) => redisOverview?.mode === 'cluster')
  const [isAsking, setAsking] = useState(false)
  const [failure, setFailure] = useState<string | null>(null)
  const [selected, setSelected] = useState<RedisSlowlogEntry | null>(null)
  const index = selected ? entries.indexOf(selected) : -1
  useInspectedRow(
    id,
    useMemo(() => (entries[index] ? factsOf(entries[index], index) : null), [entries, index]),
  )
  const canReset = !isLoading && entries.length > 0
  const shownError = useShownError()(failure ?? error)
  const count = data && counted(data.length, 'entry', 'entries') // not known before it was read

  async function reset() {
    setFailure(null)
    try {
      await ipc.redis.command(['SLOWLOG', 'RESET'])
      await reload()
    } catch (cause) {
      setFailure(errorText(cause))
    }
  }

  return (
    <section aria-label="Slowlog" className="flex min-h-0 min-w-0 flex-1 flex-col bg-background">
      <ViewToolbar>
        <ViewTitle
          title="Slowlog"
          meta={[count, isCluster && 'first node of the cluster'].filter(Boolean).join(' · ')}
        />
        <span className="ml-auto" />
        {canWrite && (
          <Pill
            // Disabled, it would lose the focus to nothing once the log is empty.
            aria-disabled={!canReset}
            onClick={() => canReset && setAsking(true)}
            className="text-danger-text aria-disabled:opacity-40"
          >
            Reset…
          </Pill>
        )}
        <RefreshButton
          label="Refresh slowlog"
          isLoading={isLoading}
          onClick={() => {
            setFailure(null)
            void reload()
          }}
        />
      </ViewToolbar>
      {shownError !== null && (
        <Notice tone="danger" className="m-2">
          {shownError}
        </Notice>
      )}
      {entries.length > 0 ? (
        <DataTable
          ariaLabel="Slowlog entries"
          columns={COLUMNS}
          rows={entries}
          rowKey={(entry) => entry.id}
          rowNumbers={false}
          selectedIndex={index < 0 ? null : index}
          onSelect={setSelected}
        />
      ) : isLoading ? (
        <Loading>Loading slowlog…</Loading>
      ) : shownError === null ? (
        <EmptyState
          title="No slow commands logged"
          hint="Commands slower than slowlog-log-slower-than (CONFIG) show up here. The log is cleared on restart."
        />
      ) : (
        <div className="flex-1" />
      )}
      <ViewFooter className="gap-1 tabular-nums">
        {count && <span className="shrink-0">{count}</span>}
        {entries.length > 0 && (
          <span className="shrink-0">
            · slowest {formatMicroseconds(Math.max(...entries.map(({ durationUs }) => durationUs)))}
          </span>
        )}
        <span className="ml-auto truncate">
          SLOWLOG GET {MOST_ENTRIES}
          {readAt !== null && ` · ${new Date(readAt).toLocaleTimeString()}`}
        </span>
      </ViewFooter>
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setAsking}
        title="Reset slowlog?"
        description="SLOWLOG RESET discards every logged entry on the server. This cannot be undone."
        confirmLabel="Reset"
        onConfirm={() => void reset()}
      />
    </section>
  )
}

const COLUMNS: readonly DataTableColumn<RedisSlowlogEntry>[] = [
  { key: 'id', label: 'id', width: 72, align: 'right', render: ({ id }) => id },
  { key: 'time', label: 'time', width: 170, render: ({ timestamp }) => formatLogTime(timestamp) },
  {
    key: 'duration',
    label: 'duration µs',
    width: 120,
    align: 'right',
    title: 'Execution time in microseconds',
    render: ({ durationUs }) => durationUs.toLocaleString('en-US'),
    titleOf: ({ durationUs }) => formatMicroseconds(durationUs),
  },
  {
    key: 'client',
    label: 'client',
    width: 170,
    render: ({ clientName, client }) => clientName || client || null,
  },
  {
    key: 'command',
    label: 'command',
    render: ({ argv }) => commandStart(argv),
    titleOf: ({ argv }) => argv.join(' '),
  },
]

function factsOf(entry: RedisSlowlogEntry, index: number): InspectedFacts {
  const { id, timestamp, durationUs, argv, client, clientName } = entry
  return {
    rowNumber: index + 1,
    columnIndex: 3,
    facts: [
      ['id', 'integer', id],
      ['time', 'timestamp', formatLogTime(timestamp)],
      ['duration_us', 'microseconds', durationUs],
      ['command', 'argv', argv.join(' ')],
      ['argv', `${argv.length} args`, argv],
      ['client', 'addr', client],
      ['client_name', 'name', clientName],
    ],
  }
}
