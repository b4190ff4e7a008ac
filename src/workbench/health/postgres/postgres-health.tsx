// PostgreSQL's health screen: what its checks say at a glance, and the details by subject.

import { useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { counted } from '../../../shared/plural'
import { cn } from '../../ui/cn'
import { ScrollBody } from '../../ui/scroll-body'
import { Segmented, type SegmentedOption } from '../../ui/segmented'
import { SectionHeading } from '../../ui/section-heading'
import { ActivityPanel } from '../activity/activity-panel'
import { LastRead } from '../activity/last-read'
import { FixDialog } from '../fix/fix-dialog'
import type { HealthScreenProps } from '../health-screens'
import { CheckSection } from '../result/check-section'
import { FindingList } from '../result/finding-list'
import type { HealthFix } from '../result/health-result'
import { HealthTile, TileStrip } from '../result/health-tile'
import { StatementsPanel } from '../statements/statements-panel'
import { attentionList } from './attention-list'
import { PG_CHECKS } from './checks/pg-checks'
import { checkTiles, statementsTile, tileState } from './health-tiles'
import type { PgTab } from './pg-check'
import { usePgChecks, type PgChecks } from './use-pg-checks'

const TABS: readonly SegmentedOption<PgTab>[] = [
  { value: 'overview', label: 'Overview' },
  { value: 'activity', label: 'Activity' },
  { value: 'queries', label: 'Top queries' },
  { value: 'indexes', label: 'Indexes' },
  { value: 'maintenance', label: 'Vacuum and bloat' },
]

/**
 * Worked out once when the module loads, since the list of checks is fixed. A check without a tile
 * appears in its tab only.
 */
const TILES = checkTiles(PG_CHECKS)

/**
 * The hook is called here, above the tabs, so switching tabs neither loses results nor starts a
 * run. Its results feed the tiles, the sections of the open tab and the attention list alike.
 * Wherever a fix is offered, it goes through setFix to the one dialog at the end, which stops the
 * checks when the fix starts and runs them anew when it ends.
 */
export function PostgresHealth({ refreshes }: HealthScreenProps) {
  const [tab, setTab] = useState<PgTab>('overview')
  const [fix, setFix] = useState<HealthFix | null>(null)
  const checks = usePgChecks()
  const { results, isRunning, start, stop } = checks
  // May be empty for a tab that has only a panel; the scroll area is then not rendered. The order
  // of PG_CHECKS is kept, and the stable sort further down only moves the checks marked isFirst to
  // the top.
  const checksOfTab = PG_CHECKS.filter((check) => check.tab === tab)
  // Wraps the tab bar, so that openFromTile can look up the selected tab in the DOM.
  const tabs = useRef<HTMLDivElement>(null)

  /** Opens the tab of a tile and moves the focus there, away from the tiles. */
  function openFromTile(next: PgTab) {
    // Without flushSync React would render only after this function returns, and the next line
    // would find and focus the tab that was selected before.
    flushSync(() => setTab(next))
    tabs.current?.querySelector<HTMLElement>('[aria-selected="true"]')?.focus()
  }

  // Runs the checks again whenever refreshes changes; start keeps its identity across renders and
  // so never triggers this by itself. The order of effects matters: usePgChecks is called earlier
  // in this component, so its mount effect has already marked the screen as shown, without which
  // start returns at once.
  useEffect(() => {
    // At 0 nobody has asked for a refresh yet, and the hook starts the first run itself on
    // mounting. Starting here too would only make that run obsolete and begin another.
    if (refreshes > 0) start()
  }, [refreshes, start])

  return (
    <>
      {/* In a low window the tiles would leave the live sessions no room. */}
      <div className={cn('shrink-0', tab === 'activity' && 'low:hidden')}>
        <TileStrip>
          {TILES.map((tile) => (
            <HealthTile
              key={tile.label}
              label={tile.label}
              state={tileState(tile.checks, results)}
              onClick={() => openFromTile(tile.tab)}
            />
          ))}
          <HealthTile
            label="Top queries"
            state={statementsTile(checks.statements)}
            onClick={() => openFromTile('queries')}
          />
        </TileStrip>
      </div>
      <div
        ref={tabs}
        className={cn(
          'flex shrink-0 items-center justify-between gap-3 border-b border-line px-3 pb-2',
          tab === 'activity' && 'low:pt-2',
        )}
      >
        <Segmented ariaLabel="Health sections" options={TABS} value={tab} onChange={setTab} />
        {checks.readAt && tab !== 'activity' && (
          <span className="truncate text-12 text-fg-2 tabular-nums">
            <LastRead at={checks.readAt} />
          </span>
        )}
      </div>
      <div className={cn('min-h-0 flex-1 flex-col', tab === 'activity' ? 'flex' : 'hidden')}>
        <ActivityPanel isShown={tab === 'activity'} />
      </div>
      {tab === 'queries' && (
        <StatementsPanel outcome={checks.statements} isLoading={isRunning} onFix={setFix} />
      )}
      {checksOfTab.length > 0 && (
        // A button that is gone after its fix leaves the focus to this area.
        <ScrollBody key={tab}>
          <div className="flex max-w-240 flex-col gap-6 px-4 py-3">
            {tab === 'overview' && <Attention checks={checks} onFix={setFix} />}
            {checksOfTab
              .toSorted((a, b) => Number(b.isFirst ?? false) - Number(a.isFirst ?? false))
              .map(({ id, title }) => (
                <CheckSection
                  key={id}
                  title={title}
                  result={results[id]}
                  isLoading={isRunning}
                  onFix={setFix}
                />
              ))}
          </div>
        </ScrollBody>
      )}
      {/* No check runs beside a fix: cancelling the fix stops whatever the side session is running. */}
      <FixDialog fix={fix} onClose={() => setFix(null)} onStart={stop} onEnd={start} />
    </>
  )
}

/**
 * Shows one of three things: the findings, nothing while a run without findings is under way, or
 * the message that all is well. The results come from the hook after withoutConflicts has adjusted
 * them, so an unused index that another finding needs is offered here without its drop.
 */
function Attention({ checks, onFix }: { checks: PgChecks; onFix: (fix: HealthFix) => void }) {
  const findings = attentionList(PG_CHECKS, checks.results)
  // Tested before isRunning, so the findings of the last run stay visible while a new one replaces
  // them check by check.
  if (findings.length > 0) {
    return (
      <section aria-label="Needs attention">
        <SectionHeading>Needs attention</SectionHeading>
        <FindingList findings={findings} onFix={onFix} />
      </section>
    )
  }
  // An empty list is not final during a run: in the first one the results start out empty, which
  // would read as a clean bill of health.
  if (checks.isRunning) return null
  // The attention list leaves out checks that could not run, so they are counted here; otherwise
  // the message would hide them.
  const failed = Object.values(checks.results).filter(({ status }) => status === 'unknown').length
  return (
    <p className="text-fg-2">
      No warnings. Every check that could run came back healthy.
      {failed > 0 && ` ${counted(failed, 'check')} could not run.`}
    </p>
  )
}
