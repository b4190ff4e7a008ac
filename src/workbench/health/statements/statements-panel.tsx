// The statements that cost this database the most time, or what it takes to know them.

import { useMemo, useState } from 'react'
import { parseToolMajor } from '../../../shared/admin/tool-major'
import { redactSqlSecrets } from '../../../shared/redaction/redact-error-text'
import { withoutTexts } from '../../store/presentation/statement-label'
import { usePresenting } from '../../store/presentation/use-presenting'
import { useShownError } from '../../store/presentation/use-shown-error'
import { useSession } from '../../store/use-session'
import { Badge } from '../../ui/badge'
import { Button } from '../../ui/button'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { EmptyState } from '../../ui/empty-state'
import { ScrollBody } from '../../ui/scroll-body'
import { Segmented, type SegmentedOption } from '../../ui/segmented'
import { Strip } from '../../ui/strip'
import type { StatementsPanelProps, TrackedStatement } from '../postgres/pg-panels'
import { countText, percentText, timeText } from '../result/figures'
import { FindingList } from '../result/finding-list'
import { canExplain, explainSql } from './explain-sql'
import { redactedLine } from './redacted-line'

export function StatementsPanel({ outcome, isLoading, onFix }: StatementsPanelProps) {
  const shownError = useShownError()
  if (!outcome) {
    return <EmptyState title={isLoading ? 'Reading pg_stat_statements…' : 'No data'} />
  }
  const { state, result, rows } = outcome
  switch (state) {
    case 'ok':
      return <StatementList rows={rows} findings={result.findings} />
    case 'unavailable':
      return <EmptyState title={result.summary} hint={shownError(result.findings[0]?.evidence)} />
    case 'not-installed':
      return (
        <ScrollBody>
          <div className="flex max-w-240 flex-col gap-3 px-4 py-3">
            <Badge tone="warn" className="self-start">
              pg_stat_statements is not enabled
            </Badge>
            <p className="text-fg-2">
              This extension records every statement’s call count, total and mean time, rows and
              cache hits. It is how Ketrel finds the queries worth tuning.
            </p>
            <FindingList findings={result.findings} onFix={onFix} />
          </div>
        </ScrollBody>
      )
  }
}

type Order = 'totalMs' | 'meanMs' | 'calls'

const ORDERS: readonly SegmentedOption<Order>[] = [
  { value: 'totalMs', label: 'Total time' },
  { value: 'meanMs', label: 'Mean time' },
  { value: 'calls', label: 'Calls' },
]

const MOST_FINDINGS = 4
const HIDDEN = '<insufficient privilege>' // what the server shows of others' statements

interface StatementListProps {
  rows: readonly TrackedStatement[]
  findings: Parameters<typeof FindingList>[0]['findings']
}

function StatementList({ rows, findings }: StatementListProps) {
  const [order, setOrder] = useState<Order>('totalMs')
  const [selected, setSelected] = useState<TrackedStatement | null>(null)
  const plansPlaceholders = useSession(
    ({ serverVersion }) => (parseToolMajor(serverVersion ?? '') ?? 0) >= 16,
  )
  const presenting = usePresenting()
  const sorted = useMemo(() => rows.toSorted((a, b) => b[order] - a[order]), [rows, order])
  const selectedIndex = selected ? sorted.indexOf(selected) : -1
  return (
    <>
      <Strip className="gap-2 bg-background px-4">
        <span className="text-fg-2">Sort by</span>
        <Segmented
          ariaLabel="Sort top queries"
          size="sm"
          variant="track"
          options={ORDERS}
          value={order}
          onChange={setOrder}
        />
        <span className="ml-auto truncate text-12 text-fg-2">
          {plansPlaceholders
            ? 'Normalised statements show $1 placeholders; Explain uses GENERIC_PLAN (PostgreSQL 16+).'
            : 'Statements with $1 placeholders can be explained from PostgreSQL 16 on.'}
        </span>
      </Strip>
      {rows.some(({ query }) => query === HIDDEN) && (
        <p className="flex shrink-0 items-center gap-2 border-b border-line px-4 py-1.5 text-12 text-fg-2">
          <Badge tone="warn">needs pg_monitor</Badge>
          Your role reads only its own statements. Grant pg_monitor (or pg_read_all_stats) to read
          all.
        </p>
      )}
      {findings.length > 0 && (
        <div className="max-h-2/5 shrink-0 overflow-y-auto border-b border-line px-4">
          <FindingList
            findings={findings.slice(0, MOST_FINDINGS).map((finding) => ({
              ...finding,
              evidence: withoutTexts(presenting, finding.evidence), // it begins with the statement
            }))}
          />
        </div>
      )}
      <DataTable
        ariaLabel="Top queries"
        columns={[queryColumn(presenting), ...(plansPlaceholders ? COLUMNS : COLUMNS_BEFORE_16)]}
        rows={sorted}
        rowKey={({ queryId }, index) => `${queryId}-${index}`}
        rowNumbers={false}
        fixedWidths
        selectedIndex={selectedIndex < 0 ? null : selectedIndex}
        onSelect={setSelected}
        onActivate={({ query }) => query !== HIDDEN && openInEditor(query)}
        empty="pg_stat_statements has no entries for this database yet."
      />
    </>
  )
}

function openInEditor(sql: string): void {
  useSession.getState().reuseHistoryQuery(sql)
}

type Column = DataTableColumn<TrackedStatement>

const queryColumn = (presenting: boolean): Column => ({
  key: 'query',
  label: 'Query',
  render: ({ query }) => redactedLine(withoutTexts(presenting, query)),
  titleOf: ({ query }) => withoutTexts(presenting, redactSqlSecrets(query)),
})

const FIGURES: readonly Column[] = [
  figure('calls', 'Calls', 80, ({ calls }) => countText(calls)),
  figure('total', 'Total', 84, ({ totalMs }) => timeText(totalMs)),
  figure('mean', 'Mean', 84, ({ meanMs }) =>
    meanMs < 10 ? `${meanMs.toFixed(2)} ms` : timeText(meanMs),
  ),
  figure('rows', 'Rows', 90, ({ rows }) => countText(rows)),
  figure('hits', 'Hit %', 64, ({ hitPercent }) =>
    hitPercent === null ? null : percentText(hitPercent, 0),
  ),
]

const COLUMNS = [...FIGURES, actions({ plansPlaceholders: true })]
const COLUMNS_BEFORE_16 = [...FIGURES, actions({ plansPlaceholders: false })]

function actions({ plansPlaceholders }: { plansPlaceholders: boolean }): Column {
  return {
    key: 'actions',
    label: <span className="sr-only">Actions</span>,
    width: 172,
    sans: true,
    render: ({ query }) => (
      <span className="flex justify-end gap-1">
        {canExplain(query, plansPlaceholders) && (
          <Button
            type="button"
            size="xs"
            variant="ghost"
            disabled={query === HIDDEN}
            onClick={() => openInEditor(explainSql(query))}
          >
            Explain
          </Button>
        )}
        <Button
          type="button"
          size="xs"
          variant="ghost"
          disabled={query === HIDDEN}
          onClick={() => openInEditor(query)}
        >
          Open in editor
        </Button>
      </span>
    ),
  }
}

function figure(key: string, label: string, width: number, render: Column['render']): Column {
  return { key, label, width, align: 'right', render }
}
