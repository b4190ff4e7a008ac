// PostgreSQL's health screen: what its checks say at a glance, and the details by subject.

import { useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { counted } from '../../../shared/plural'
import { cn } from '../../ui/cn'
import { ScrollBody } from '../../ui/scroll-body'
import { Segmented, type SegmentedOption } from '../../ui/segmented'
import { SectionHeading } from '../../ui/section-heading'
import { ActivityPanel } from '../activity/activity-panel'
import { FixDialog } from '../fix/fix-dialog'
import type { HealthScreenProps } from '../health-screens'
import { CheckSection } from '../result/check-section'
import { FindingList } from '../result/finding-list'
import type { HealthFix } from '../result/health-result'
import { HealthTile, TileStrip } from '../result/health-tile'
import { StatementsPanel } from '../statements/statements-panel'
import { attentionList } from './attention-list'
import { PG_CHECKS } from './checks/pg-checks'
import { CHECK_TILES, statementsTile, tileState, type PgTab } from './health-tiles'
import { usePgChecks, type PgChecks } from './use-pg-checks'

const TABS: readonly SegmentedOption<PgTab>[] = [
  { value: 'overview', label: 'Overview' },
  { value: 'activity', label: 'Activity' },
  { value: 'queries', label: 'Top queries' },
  { value: 'indexes', label: 'Indexes' },
  { value: 'maintenance', label: 'Vacuum and bloat' },
]

/** The checks of a tab, in the order in which they are read. */
const SECTIONS: Readonly<Partial<Record<PgTab, readonly string[]>>> = {
  overview: [
    'ov-sessions',
    'ov-cache',
    'ov-connections',
    'ov-slots',
    'ov-replication',
    'ov-dbsizes',
    'ov-tables',
  ],
  indexes: ['idx-unused', 'idx-duplicate', 'idx-invalid', 'idx-seqscan', 'idx-fk'],
  maintenance: [
    'maint-vacuum',
    'maint-wraparound',
    'maint-autovacuum',
    'maint-table-bloat',
    'maint-index-bloat',
  ],
}

export function PostgresHealth({ refreshes }: HealthScreenProps) {
  const [tab, setTab] = useState<PgTab>('overview')
  const [fix, setFix] = useState<HealthFix | null>(null)
  const checks = usePgChecks()
  const { results, isRunning, start, stop } = checks
  const sections = SECTIONS[tab]
  const tabs = useRef<HTMLDivElement>(null)

  /** The keyboard goes on beside what the tile opened, not in the middle of the tiles. */
  function openFromTile(next: PgTab) {
    flushSync(() => setTab(next))
    tabs.current?.querySelector<HTMLElement>('[aria-selected="true"]')?.focus()
  }

  useEffect(() => {
    if (refreshes > 0) start()
  }, [refreshes, start])

  return (
    <>
      {/* In a low window they would leave the live sessions no room. */}
      <div className={cn('shrink-0', tab === 'activity' && 'low:hidden')}>
        <TileStrip>
          {CHECK_TILES.map((tile) => (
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
        className={cn('shrink-0 border-b border-line px-3 pb-2', tab === 'activity' && 'low:pt-2')}
      >
        <Segmented ariaLabel="Health sections" options={TABS} value={tab} onChange={setTab} />
      </div>
      <div className={cn('min-h-0 flex-1 flex-col', tab === 'activity' ? 'flex' : 'hidden')}>
        <ActivityPanel isShown={tab === 'activity'} />
      </div>
      {tab === 'queries' && (
        <StatementsPanel outcome={checks.statements} isLoading={isRunning} onFix={setFix} />
      )}
      {sections && (
        // A fix takes its button away: the keyboard goes on here.
        <ScrollBody key={tab}>
          <div className="flex max-w-240 flex-col gap-6 px-4 py-3">
            {tab === 'overview' && <Attention checks={checks} onFix={setFix} />}
            {PG_CHECKS.filter(({ id }) => sections.includes(id))
              .sort((a, b) => sections.indexOf(a.id) - sections.indexOf(b.id))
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
      {/* The fix has the side session to itself: its cancel stops whatever runs there. */}
      <FixDialog fix={fix} onClose={() => setFix(null)} onStart={stop} onEnd={start} />
    </>
  )
}

function Attention({ checks, onFix }: { checks: PgChecks; onFix: (fix: HealthFix) => void }) {
  const findings = attentionList(PG_CHECKS, checks.results)
  if (findings.length > 0) {
    return (
      <section aria-label="Needs attention">
        <SectionHeading>Needs attention</SectionHeading>
        <FindingList findings={findings} onFix={onFix} />
      </section>
    )
  }
  if (checks.isRunning) return null
  const failed = Object.values(checks.results).filter(({ status }) => status === 'unknown').length
  return (
    <p className="text-fg-2">
      No warnings. Every check that could run came back healthy.
      {failed > 0 && ` ${counted(failed, 'check')} could not run.`}
    </p>
  )
}
