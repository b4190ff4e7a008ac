import { RefreshCw } from 'lucide-react'
import { DIFF_ONLY } from '../../store/compare/compare-records'
import type { CompareSession } from '../../store/compare/compare-session'
import { useCompare } from '../../store/compare/use-compare'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { Pill } from '../../ui/pill'
import { Spinner } from '../../ui/spinner'
import { Strip } from '../../ui/strip'
import { KIND_ORDER, KINDS } from './kinds'

/** How many rows of each kind there are. Each count shows and hides its rows. */
export function SummaryBar({ session, shownRows }: { session: CompareSession; shownRows: number }) {
  const { tabId, phase, progress, result, show, exportNote } = session
  const { setShow, rerunAll } = useCompare.getState()
  const summary = result?.summary
  const total = summary ? Object.values(summary).reduce((sum, count) => sum + count) : 0
  const isIdentical = summary !== undefined && total === summary.unchanged
  return (
    <Strip className="h-auto min-h-9 flex-wrap py-1">
      {summary === undefined && phase === 'comparing' && (
        <span role="status" className="flex items-center gap-2 px-1.5 text-fg-2 tabular-nums">
          <Spinner /> Comparing… {Math.round(progress * 100)}%
        </span>
      )}
      {summary &&
        KIND_ORDER.map((kind) => {
          const { glyph, noun, tone } = KINDS[kind]
          const count = summary[kind === 'duplicate' ? 'duplicates' : kind]
          if (kind === 'duplicate' && count === 0) return null
          const isShown = show.includes(kind)
          return (
            <Pill
              key={kind}
              aria-pressed={isShown}
              title={`${isShown ? 'Hide' : 'Show'} ${noun} rows`}
              className="tabular-nums"
              onClick={() =>
                setShow(tabId, isShown ? show.filter((one) => one !== kind) : [...show, kind])
              }
            >
              <span className={tone}>{glyph}</span> {count.toLocaleString()} {noun}
            </Pill>
          )
        })}
      <span className="ml-auto flex items-center gap-1">
        {summary && (
          <span className="px-1 text-12 text-fg-2 tabular-nums">
            {isIdentical && show.every((kind) => DIFF_ONLY.includes(kind))
              ? 'Identical'
              : `Showing ${shownRows.toLocaleString()} of ${total.toLocaleString()}`}
          </span>
        )}
        {summary && show.includes('unchanged') && (
          <Button type="button" variant="link" onClick={() => setShow(tabId, DIFF_ONLY)}>
            Differences only
          </Button>
        )}
        <IconButton variant="plain" label="Run both sides again" onClick={() => rerunAll(tabId)}>
          <RefreshCw />
        </IconButton>
      </span>
      {exportNote !== null && (
        <p role="status" className="basis-full truncate px-1.5 text-12 text-fg-2 select-text">
          {exportNote}
        </p>
      )}
    </Strip>
  )
}
