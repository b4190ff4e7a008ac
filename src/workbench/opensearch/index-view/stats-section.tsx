/*
 * Reads the statistics of one index and shows them as a table of keys and values, with the time of
 * the reading and a refresh button below. The answer is turned into rows by statsRows inside the
 * reading itself, so what is kept are finished rows and not the raw body.
 */
import { RefreshCw } from 'lucide-react'
import { cn } from '../../ui/cn'
import { DataTable } from '../../ui/data-table'
import { IconButton } from '../../ui/icon-button'
import { Strip } from '../../ui/strip'
import { askCluster, wholeAnswer } from '../ask-cluster'
import { ErrorLine } from '../error-line'
import { useReading } from '../../ui/use-reading'
import { KEY_VALUE_COLUMNS } from './key-values'
import { statsRows } from './stats-rows'

export function StatsSection({ indexName }: { indexName: string }) {
  const path = `/${encodeURIComponent(indexName)}/_stats`
  // An empty list of rows is still an answer and shows "No stats"; "Loading…" stands only as long
  // as there is no data at all.
  const { data, readAt, error, isLoading, reload } = useReading(path, async () =>
    statsRows((await askCluster({ method: 'GET', path }, wholeAnswer)).body),
  )
  return (
    <>
      <ErrorLine>{error}</ErrorLine>
      <DataTable
        ariaLabel={`Stats of ${indexName}`}
        columns={KEY_VALUE_COLUMNS}
        rows={data ?? []}
        rowKey={({ key }) => key}
        empty={data ? 'No stats' : 'Loading…'}
      />
      <Strip footer className="pl-4">
        <span className="mr-auto text-12 text-fg-2 tabular-nums">
          Live _stats{readAt !== null && ` · ${new Date(readAt).toLocaleTimeString()}`}
        </span>
        <IconButton
          variant="plain"
          label="Refresh stats"
          disabled={isLoading}
          onClick={() => void reload()}
        >
          <RefreshCw className={cn(isLoading && 'animate-spin')} />
        </IconButton>
      </Strip>
    </>
  )
}
