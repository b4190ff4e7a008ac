// Where does the memory of a Redis server go? A sample of the keys of one database is weighed and added up.

import { Play } from 'lucide-react'
import { useMemo, useState } from 'react'
import { fmtMs, MAX_SAMPLE } from '../../../shared/redis/memory-analyzer-texts'
import type { RedisAnalyzeSample } from '../../../shared/redis/records'
import { plural } from '../../../shared/plural'
import { useShownError } from '../../store/presentation/use-shown-error'
import { DEFAULT_ANALYZE, type AnalyzeTabState } from '../../store/redis/redis-tab-state'
import { setTypedText, useTypedText } from '../../store/redis/typed-text'
import { useRedisTabs } from '../../store/redis/use-redis-tabs'
import { redisScope } from '../../store/redis/redis-scope'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { EmptyState } from '../../ui/empty-state'
import { Input } from '../../ui/input'
import { Loading } from '../../ui/loading'
import { Notice } from '../../ui/notice'
import { Pill } from '../../ui/pill'
import { SidebarSearch } from '../../ui/sidebar-search'
import { StopPill } from '../../ui/stop-pill'
import { ViewFooter } from '../../ui/view-footer'
import { ViewTitle } from '../../ui/view-title'
import { ViewToolbar } from '../../ui/view-toolbar'
import { typeableKey } from '../key-label'
import type { RedisTab } from '../redis-views'
import { AnalysisResult } from './analysis-result'
import { runAnalysis, stopAnalysis } from './run-analysis'
import { parseSampleCap } from './sample-cap'

const MOST = MAX_SAMPLE.toLocaleString('en-US')

/**
 * Holds only the selection itself; the run's progress, result and error live in the Redis tab
 * store under the tab's id and so outlast this component. A result takes precedence: it is shown
 * even while `running` is set or an error stands above it. The loading text needs a run without a
 * result, and the invitation to start needs neither run, result nor error.
 */
export function RedisAnalyzeView({ tab: { id } }: { tab: RedisTab }) {
  const db = useSession((session) => session.redisDb)
  const scope = useSession(redisScope)
  // A tab with no analysis state yet gets the one shared default object. A new object made here
  // would look like a change each time the store is read.
  const state = useRedisTabs(({ analyze }) => analyze.get(id) ?? DEFAULT_ANALYZE)
  const { result, running, error } = state
  const shownText = useShownError()
  const [selection, setSelection] = useState<RedisAnalyzeSample | null>(null)
  // A selection counts only while the current result holds that very object. When a new result
  // arrives, the old selection lapses in the same render, with no effect to reset it, and
  // `AnalysisResult` can find the row of whatever it is given.
  const selected = useMemo(
    () => (selection && result?.samples.includes(selection) ? selection : null),
    [selection, result],
  )

  // Only the tab and the database are passed on, the latter being the one chosen in the session at
  // this moment. The promise is not awaited, as the view follows the run through the store.
  function run() {
    setSelection(null)
    void runAnalysis(id, db)
  }
  // A key is opened in the database that was sampled, not the one chosen since: after a sample of
  // db 0 and a move to db 3, it opens in db 0. `??` matters here, because `||` would take database
  // 0 for a missing one.
  const openKey = ({ key }: RedisAnalyzeSample) =>
    useSession.getState().openRedisKey(key, state.db ?? db)

  return (
    <section
      aria-label="Memory analyzer"
      className="@container/analyzer flex min-h-0 min-w-0 flex-1 flex-col bg-background"
    >
      <ViewToolbar className="h-auto min-h-9.5 flex-wrap gap-y-1 py-1">
        <ViewTitle
          title="Memory analyzer"
          meta={
            <>
              db{db}
              <span className="@max-[860px]/analyzer:hidden">
                {' '}
                · SCAN sample · MEMORY USAGE per key
              </span>
            </>
          }
        />
        <SampleForm tabId={id} state={state} onRun={run} />
      </ViewToolbar>
      {error !== null && (
        <Notice tone="danger" className="m-2">
          {shownText(error)}
        </Notice>
      )}
      {result ? (
        <AnalysisResult
          tabId={id}
          result={result}
          selected={selected}
          onSelect={setSelection}
          onOpen={openKey}
        />
      ) : running ? (
        <Loading>Scanning keyspace…</Loading>
      ) : (
        error === null && (
          <NoAnalysis isReady={parseSampleCap(state.sampleCap) !== null} onRun={run} />
        )
      )}
      {result && (
        <ViewFooter className="pr-2">
          <span className="truncate tabular-nums">{summaryText(state, db, scope)}</span>
          <span className="ml-auto" />
          {selected ? (
            <Pill title={`Open ${typeableKey(selected.key)}`} onClick={() => openKey(selected)}>
              Open key
            </Pill>
          ) : (
            <span className="pr-2 @max-[560px]/analyzer:hidden">Double-click a key to open it</span>
          )}
        </ViewFooter>
      )}
    </section>
  )
}

interface SampleFormProps {
  tabId: string
  state: AnalyzeTabState
  onRun: () => void
}

/**
 * The two fields are kept in different places: the pattern as the tab's typed text, the cap in its
 * analysis state. The cap stays the text that was typed, so a half-finished or wrong entry remains
 * in the field, marked invalid, and Run is disabled until `parseSampleCap` accepts it.
 */
function SampleForm({ tabId, state: { sampleCap, running }, onRun }: SampleFormProps) {
  const match = useTypedText(tabId)
  // Read once without subscribing, since only the update function is needed.
  const { updateAnalyze } = useRedisTabs.getState()
  const isBad = parseSampleCap(sampleCap) === null
  return (
    <form
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault()
        // A submit during a run is swallowed, so it cannot start a second one.
        if (!running) onRun()
      }}
      className="ml-auto flex min-w-0 items-center gap-2"
    >
      <SidebarSearch
        value={match}
        onChange={(match) => setTypedText(tabId, match)}
        placeholder="MATCH pattern (e.g. user:*)"
        ariaLabel="MATCH pattern"
        className="h-6 min-h-6 w-56 shrink"
      />
      <label className="flex items-center gap-1.5 text-12 text-fg-2">
        Sample
        <Input
          value={sampleCap}
          onChange={({ target }) => updateAnalyze(tabId, { sampleCap: target.value })}
          inputMode="numeric"
          aria-label="Sample cap"
          aria-invalid={isBad || undefined}
          title={`1 – ${MOST} keys`}
          className="h-6 w-16 text-right tabular-nums"
        />
      </label>
      {running ? (
        <StopPill label="Cancel analyze" onStop={stopAnalysis} />
      ) : (
        <Pill
          type="submit"
          aria-label="Run analyze"
          disabled={isBad}
          title={isBad ? `Sample must be 1 – ${MOST}` : undefined}
        >
          <Play className="fill-accent text-accent" /> Run
        </Pill>
      )}
    </form>
  )
}

/**
 * Its button stands outside the form and calls `onRun` directly, so the form's own check of the
 * cap does not cover it. That is why `isReady` has to bring the same condition along.
 */
function NoAnalysis({ isReady, onRun }: { isReady: boolean; onRun: () => void }) {
  return (
    <EmptyState
      title="No analysis yet"
      hint="Samples keys with SCAN and sizes each with MEMORY USAGE, then aggregates by type and prefix. Capped at the sample size, so it is safe to run on production."
      action={
        <Button
          type="button"
          data-work=""
          variant="outline"
          size="lg"
          disabled={!isReady}
          onClick={onRun}
        >
          <Play /> Run analyze
        </Button>
      }
    />
  )
}

/** Describes the sample. It names the database, if the sidebar has gone on to another one since. */
function summaryText(
  { result, tookMs, db: sampledDb }: AnalyzeTabState,
  db: number,
  scope: string,
): string {
  // The result may be null, in which case the count reads 0 and the other two are undefined.
  const { scanned = 0, cancelled, unsized } = result ?? {}
  // Parts that do not apply are falsy and get filtered out. 1,200 keys from db 2, seen from db 0,
  // stopped and with 3 unsized, read "1,200 keys sampled in db2 · stopped early · 3 without MEMORY
  // USAGE", then the time. `scope` is joined on directly, so any space before it must be its own.
  // The time is compared with null because 0 ms is a real value, whereas 0 unsized keys are not
  // worth a mention.
  return [
    `${scanned.toLocaleString('en-US')} ${plural(scanned, 'key')} sampled${sampledDb === db ? '' : ` in db${sampledDb}`}${scope}`,
    cancelled && 'stopped early',
    unsized && `${unsized.toLocaleString('en-US')} without MEMORY USAGE`,
    tookMs !== null && fmtMs(tookMs),
  ]
    .filter(Boolean)
    .join(' · ')
}
