import { keptServerText } from '../../shared/errors/written-by-routine'
import type { TxnState } from '../../shared/history/txn-state'
import type { PgNotice } from '../../shared/results/query-result'
import { plural } from '../../shared/plural'
import { ReconnectButton, useMayReachAnother } from '../connections/reconnect-button'
import { ShowSafeRun } from '../grid/show-safe-run'
import { linesInEditor } from './lines-in-editor'
import { NoticeList } from './notice-list'
import { RunOutcomePanel } from './run-status/run-outcome-panel'
import { hasPartialResults, isHeldBack } from '../store/panes/error-view'
import type { WorkbenchTab } from '../store/session/workbench-tab'
import { useSession } from '../store/use-session'
import { useWorkbench } from '../store/use-workbench'
import { Button } from '../ui/button'
import { lazyNamed } from '../ui/lazy-named'
import { LongText } from '../ui/long-text'

const FixWithAi = lazyNamed(
  () => import('../ai/tasks/fix-with-ai'),
  'FixWithAi',
  () => <div className="h-6" />,
)

/** How the run ended, and the statement at which it did. */
export function RunErrorPage({ tab }: { tab: WorkbenchTab }) {
  const { id, kind, queryLifecycle, queryError, queryErrorSql, queryFailedIn, queryResults } = tab
  const { phase, since } = queryLifecycle
  const heldBack = isHeldBack(tab)
  const mayReachAnother = useMayReachAnother(tab.queryErrorCode)
  return (
    <div className="min-h-0 flex-1 overflow-auto bg-background">
      <RunOutcomePanel
        lifecycle={queryLifecycle}
        isHeldBack={heldBack}
        error={linesInEditor(queryError ?? '', queryFailedIn?.linesBefore)}
      >
        {heldBack && <ShowSafeRun size="sm" />}
        {mayReachAnother && (
          <>
            <p className="text-fg-2">
              If another server has taken over, a new connection leads to it. Your SQL and staged
              changes stay.
            </p>
            <ReconnectButton size="sm" />
          </>
        )}
        {queryFailedIn && hasPartialResults(tab) && (
          <EarlierStatements count={queryResults.length} txnState={queryFailedIn.txnState} />
        )}
        {queryLifecycle.notices && <Notices tabId={id} notices={queryLifecycle.notices} />}
      </RunOutcomePanel>
      <div className="flex flex-col gap-3 px-4 pb-4">
        {kind === 'sql' && phase === 'failed' && queryError && queryErrorSql && (
          <FixWithAi
            key={`${id} ${since}`}
            tabId={id}
            sql={queryErrorSql}
            error={keptServerText(queryError, tab.queryErrorCode)}
          />
        )}
        {kind === 'table' && !heldBack && (
          <Button
            type="button"
            size="sm"
            className="self-start"
            title="Read the table in its own order, with all rows and columns"
            onClick={() => useSession.getState().resetTableView()}
          >
            Reset sort, filters and columns
          </Button>
        )}
        {queryErrorSql && !heldBack && (
          <section>
            <h3 className="mb-1.5 text-12 font-semibold text-fg-2">
              {phase === 'idle' ? 'SQL that was not sent' : 'SQL sent to server'}
            </h3>
            <pre className="rounded-sm bg-control px-3 py-2 font-mono text-12/4.5 wrap-anywhere whitespace-pre-wrap select-text">
              <LongText mostChars={50_000}>{queryErrorSql}</LongText>
            </pre>
          </section>
        )}
      </div>
    </div>
  )
}

/** Shows what was remarked before the failure, or leads to it when it is long. */
function Notices({ tabId, notices }: { tabId: string; notices: readonly PgNotice[] }) {
  const count = notices.length
  if (count === 1) return <NoticeList notices={notices} />
  const show = () => useWorkbench.getState().setResultView(tabId, 'message')
  return (
    <Button type="button" size="sm" onClick={show}>
      Show {count.toLocaleString()} {plural(count, 'notice')}
    </Button>
  )
}

/** Some may have been saved before the transaction began, so a failed one undoes only what was changed in it. */
function EarlierStatements({ count, txnState }: { count: number; txnState: TxnState }) {
  return (
    <p>
      {count.toLocaleString()} earlier {plural(count, 'statement')}{' '}
      {txnState === 'error' ? 'ran' : 'succeeded'} — open{' '}
      {count === 1 ? 'its result tab' : 'their result tabs'} above.
      {txnState === 'error' && ' The transaction failed: only what was changed in it is undone.'}
      {txnState === 'active' && ' A transaction is still open.'}
    </p>
  )
}
