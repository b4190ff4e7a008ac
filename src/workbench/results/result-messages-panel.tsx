import { CircleAlert, CircleCheck } from 'lucide-react'
import { memo, useMemo } from 'react'
import { plural } from '../../shared/plural'
import { useShownError } from '../store/presentation/use-shown-error'
import { useActiveTabSansSql } from '../store/panes/use-active-tab'
import { useGrowingRows } from '../structure/editor/use-growing-rows'
import { cn } from '../ui/cn'
import { EmptyState } from '../ui/empty-state'
import { LongText } from '../ui/long-text'
import { formatDuration } from '../base/format-duration'
import { NoticeLine, NoticeList } from './notice-list'
import { showStatementResult } from './result-tabs'
import { useSession } from '../store/use-session'
import { commandDetail, commandTitle } from './statement-summary'
import { useStatementRows, type StatementRow } from './statement-rows'

/** What each statement did, what the server said meanwhile, and the error that ended the run. */
export function ResultMessagesPanel() {
  const tab = useActiveTabSansSql()
  const rows = useStatementRows()
  const { drawn, spacePx, spaceRef } = useGrowingLines(rows)
  const shown = useShownError()
  if (!tab) return null
  if (rows.length === 0 && !tab.queryError) {
    return <EmptyState title="No messages — run a query first." />
  }
  return (
    <div className="min-h-0 flex-1 overflow-auto bg-background p-2">
      {drawn.map((row) => (
        <Outcome key={row.index} {...row} isActive={row.index === tab.activeResultIndex} />
      ))}
      {spacePx > 0 && <div ref={spaceRef} style={{ height: spacePx }} />}
      {tab.queryError && (
        <div className="px-2 py-1.5 select-text">
          <div className="flex gap-2">
            <CircleAlert className="mt-0.5 text-danger-text" />
            <pre className="min-w-0 font-mono text-12/4.5 wrap-anywhere whitespace-pre-wrap">
              <LongText>{shown(tab.queryError)}</LongText>
            </pre>
          </div>
          <NoticeList notices={tab.queryLifecycle.notices} />
        </div>
      )}
    </div>
  )
}

/** Draws the first statements and notices, and more as the user scrolls. A script may have raised 100,000. */
function useGrowingLines(rows: readonly StatementRow[]) {
  const lines = useMemo(
    () => rows.flatMap((row) => Array<StatementRow>(1 + row.notices.length).fill(row)),
    [rows],
  )
  const { drawn, ...space } = useGrowingRows(lines, { atOnce: 300 })
  const last = drawn.at(-1)
  if (!last) return { drawn: rows, ...space }
  const notices = last.notices.slice(0, drawn.length - drawn.indexOf(last) - 1)
  return { drawn: [...rows.slice(0, last.index), { ...last, notices }], ...space }
}

const NOTICE_PX = 22

const Outcome = memo(function Outcome({
  index,
  result,
  notices,
  isActive,
}: StatementRow & { isActive: boolean }) {
  const { command, sql, rowCount, durationMs, columns, truncated } = result
  const engine = useSession((session) => session.activeConfig?.engine)
  const details = [commandDetail(command, rowCount, engine, sql), formatDuration(durationMs)]
  if (columns.length > 0) details.push(`${columns.length} ${plural(columns.length, 'col')}`)
  if (truncated) details.push('limited')
  return (
    <button
      type="button"
      aria-current={isActive || undefined}
      onClick={() => showStatementResult(index)}
      // Out of sight it keeps its height, or many would come into view at once, and be drawn.
      style={{ containIntrinsicSize: `auto ${18 + NOTICE_PX * notices.length}px` }}
      className={cn(
        'block w-full rounded-sm px-2 py-1.5 text-left outline-none hover:bg-hover focus-visible:shadow-focus',
        '[content-visibility:auto]', // a script may have thousands
        isActive && 'bg-selection hover:bg-selection',
      )}
    >
      <span className="flex items-center gap-2">
        <CircleCheck className="text-success-text" />
        <strong className="font-semibold">Result {index + 1}</strong>
        <span className="font-mono text-12">{commandTitle(command, sql)}</span>
        <span className="-ml-1 text-12 text-fg-2 tabular-nums">· {details.join(' · ')}</span>
      </span>
      {notices.map((notice, place) => (
        <NoticeLine key={place} notice={notice} />
      ))}
    </button>
  )
})
