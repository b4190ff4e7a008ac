// Runs the statements of a tab one after the other, shows the results as they arrive, and stops at the
// first failure or cancel.
//
// Between any two answers the user may have closed the tab, run something else in it, typed, or left the
// connection. So all that a run has to say goes through `publish`, which knows whose tab it is now.

import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import type { PgNotice, QueryResult } from '../../../shared/results/query-result'
import { alteredTables } from '../../../shared/sql/altered-tables'
import { looksLikeWriteSql } from '../../../shared/sql/looks-like-write-sql'
import type { StatementRange } from '../../../shared/sql/split-statements'
import { leadingKeyword } from '../../../shared/sql/sql-skeleton'
import { isSecretVariable } from '../../../shared/settings/variable-values'
import { inlineAllButSecrets } from '../variables/bind-variables'
import { listVariables } from '../variables/find-variables'
import type { VariableValues } from '../variables/variable-value'
import { errorText } from '../../../shared/errors/error-text'
import { noticesOf } from '../../../shared/errors/failure-notices'
import { lossOf, type Loss } from '../../../shared/errors/loss'
import { codeOfServerText } from '../../../shared/errors/written-by-routine'
import { takeHeldNotices } from './held-notices'
import { holdProgress } from './held-progress'
import { patchTabById } from '../tabs/patch-tab'
import {
  CANCELLED_NOTE,
  isBusyPhase,
  reduceLifecycle,
  type QueryLifecycle,
} from '../session/query-lifecycle'
import { notRun } from './not-run'
import { writtenStatements, type RunTarget } from './run-target'
import { sendStatement } from './send-statement'
import type { SessionGet, SessionSet } from '../session/session'
import { defaultActiveResultIndex, mergeNotices, resultPatch } from './tab-results'
import type { TabPatch, TextRange, WorkbenchTab } from '../session/workbench-tab'
import { noteStatements } from './outdated-tables'
import { endsTransaction } from './write-target'

export interface TabRun {
  readonly tabId: string
  readonly generation: number // of the tab, raised by every run
  readonly session: ConnectionConfig | null // this very record, for as long as the connection is open
  readonly target: RunTarget
  readonly values: VariableValues
  readonly whyUndone: () => string | undefined // of a transaction, since the run was asked for
}

const NOT_SENT = 'Another connection was being opened, so this statement did not run.'
const SHOWN_ONE_BY_ONE = 3 // statements; for later ones, drawing may wait

export async function runStatements(set: SessionSet, get: SessionGet, run: TabRun): Promise<void> {
  const { tabId, generation, session, target, values, whyUndone } = run
  const engine = session?.engine
  const statements = writtenStatements(target.sql, engine)
  const total = statements.length
  const results: QueryResult[] = []
  const startedAt = Date.now()
  let sent = ''
  let shownResults = 0

  const completed = await runAll()
  if (get().activeConfig === session) {
    const done = statements.slice(0, completed).map(({ text }) => text)
    refreshChangedSchema(get, done)
    const ran = results.map(({ boundSql, sql = '' }) => boundSql ?? sql)
    noteStatements(set, get, ran, startedAt)
  }

  /** Returns how many statements were carried out. */
  async function runAll(): Promise<number> {
    for (const [index, statement] of statements.entries()) {
      if (index > 0 && ownTab()?.queryLifecycle.phase === 'cancelling') {
        const message = `Cancelled. ${index} of ${total} statements ran; the rest did not.`
        publish((tab) => {
          const lifecycle = { ...failedLifecycle(tab, statement.text, message), message }
          return { ...failure(tab, statement), queryLifecycle: lifecycle, queryError: message }
        })
        return index
      }
      const why = whyUndone()
      if (index > 0 && why !== undefined) {
        const message = `${why} ${index} of ${total} statements ran; the rest did not.`
        publish(() => ({ ...SETTLED, ...notRun(message) }))
        return index
      }
      if (!ownTab() || get().activeConfig !== session) {
        publish(() => ({}))
        return index
      }
      // The application would hold the statement until the next connection is open, and run it there.
      if (session !== null && get().connectionState === 'connecting') {
        publish((tab) => {
          const queryLifecycle = failedLifecycle(tab, '', NOT_SENT)
          return { ...failure(tab, statement), queryLifecycle, queryError: NOT_SENT }
        })
        return index
      }
      if (index < SHOWN_ONE_BY_ONE) showRunning(statement)
      else holdProgress(() => showRunning(statement))

      sent = statement.text
      takeHeldNotices() // from before this statement
      try {
        const { text } = statement
        const { foreignKeysOff } = target
        keep(await sendStatement(set, get, tabId, text, values, foreignKeysOff), statement, index)
      } catch (error) {
        const notices = allNotices(noticesOf(error), index)
        const loss = lossOf(error)
        publish((tab) => {
          const lifecycle = failedLifecycle(tab, statement.text, errorText(error), loss)
          const queryError = failureText(lifecycle, index)
          const queryLifecycle = { ...lifecycle, ...(notices.length > 0 && { notices }) }
          const queryErrorCode = codeOfServerText(error)
          return { ...failure(tab, statement), queryLifecycle, queryError, queryErrorCode }
        }, loss)
        return index
      }
    }
    publish((tab) => ({
      ...SETTLED,
      queryLifecycle: reduceLifecycle(tab.queryLifecycle, { type: 'succeed', now: Date.now() }),
    }))
    return total
  }

  function showRunning(statement: StatementRange): void {
    const tab = ownTab()
    if (!tab || !isBusyPhase(tab.queryLifecycle.phase)) return
    const running = { queryRunningRange: placeOf(tab, statement), queryRunningSql: statement.text }
    patchTabById(set, tabId, { ...newResults(), ...running })
  }

  /** `loss` is what became of the statement, if the run failed with its connection. */
  function publish(patchOf: (tab: WorkbenchTab) => TabPatch, loss?: Loss): void {
    const tab = ownTab()
    if (!tab) return
    // The tab learned first that the session is gone. The answer knows that nothing was changed.
    const isCorrected = loss === 'undone' && tab.queryLifecycle.phase === 'unknown'
    const isShown = isCorrected || get().activeConfig === session
    patchTabById(set, tabId, isShown ? { ...newResults(), ...patchOf(tab) } : discarded(tab))
  }

  function newResults(): TabPatch {
    if (shownResults === results.length) return {}
    shownResults = results.length
    return { ...resultPatch(results, defaultActiveResultIndex(results)), ...FRESH_GRID }
  }

  function ownTab(): WorkbenchTab | undefined {
    const tab = get().tabs.find(({ id }) => id === tabId)
    return tab?.queryGeneration === generation ? tab : undefined
  }

  function keep(
    { further = [], ...result }: QueryResult,
    { text }: StatementRange,
    index: number,
  ): void {
    const notices = allNotices(result.notices, index)
    const boundSql = inlineAllButSecrets(text, values, engine)
    const secrets = listVariables(text, engine).filter(isSecretVariable)
    const source = {
      sql: text,
      ...(boundSql !== text && { boundSql }),
      ...(secrets.length > 0 && {
        secretValues: Object.fromEntries(secrets.map((name) => [name, values[name]!])),
      }),
    }
    results.push({ ...result, ...source, ...(notices.length > 0 && { notices }) })
    const { command } = result
    for (const next of further) results.push({ ...next, ...source, command, durationMs: 0 })
  }

  /** Those that came with the end of a statement, and any that were sent while it ran. */
  function allNotices(atEnd: readonly PgNotice[] | undefined, index: number): PgNotice[] {
    const streamed = ownTab()?.queryNotices.filter(({ statementIndex }) => statementIndex === index)
    return mergeNotices(atEnd, [
      ...(streamed ?? []).map(({ notice }) => notice),
      ...takeHeldNotices(),
    ])
  }

  function failedLifecycle(
    tab: WorkbenchTab,
    sql: string,
    message: string,
    loss?: Loss,
  ): QueryLifecycle {
    return reduceLifecycle(tab.queryLifecycle, {
      type: 'fail',
      now: Date.now(),
      message,
      loss,
      isWrite: looksLikeWriteSql(sql, engine),
      // MySQL commits before and after such a statement.
      commitLike: endsTransaction(sql) || (engine === 'mysql' && looksLikeDdl(sql, engine)),
      sql,
    })
  }

  function failureText({ phase, message = '' }: QueryLifecycle, index: number): string {
    if (total === 1) return phase === 'cancelled' ? CANCELLED_NOTE : message
    const which = `statement ${index + 1} of ${total}`
    return phase === 'cancelled'
      ? `Cancelled during ${which}. ${index} ran before it.`
      : `${message} (${which})`
  }

  function failure(tab: WorkbenchTab, statement: StatementRange): TabPatch {
    return {
      ...SETTLED,
      queryErrorSql: statement.text,
      queryErrorRange: placeOf(tab, statement),
      queryFailedIn: {
        linesBefore: tab.sql.slice(0, placeOf(tab, statement)?.start ?? 0).split('\n').length - 1,
        txnState: get().txnState,
      },
    }
  }

  /** Where the statement stands in the editor, unless the text was changed there. */
  function placeOf({ sql }: WorkbenchTab, { text, start, end }: StatementRange): TextRange | null {
    const { base } = target
    return sql.startsWith(text, base + start) ? { start: base + start, end: base + end } : null
  }

  function discarded(tab: WorkbenchTab): TabPatch {
    const message = 'connection lost: the connection changed while the query was running'
    return {
      ...SETTLED,
      queryLifecycle: failedLifecycle(tab, sent || target.sql, message, 'dropped'),
      queryError: tab.queryError ?? 'connection changed while query was running — result discarded',
    }
  }
}

/** Reads again what the statements may have changed of the schema. */
export function refreshChangedSchema(get: SessionGet, statements: readonly string[]): void {
  const { activeConfig, refreshSchema } = get()
  const engine = activeConfig?.engine
  const changes = statements.filter((sql) => looksLikeDdl(sql, engine))
  if (changes.length === 0) return
  const altered = changes.map((sql) => alteredTables(sql, engine))
  const isCertain = altered.every((names) => names !== undefined)
  void refreshSchema(isCertain ? altered.flat() : undefined)
}

function looksLikeDdl(sql: string, engine?: string | null): boolean {
  return DDL.has(leadingKeyword(sql, engine))
}

const DDL: ReadonlySet<string> = new Set([
  'create',
  'alter',
  'drop',
  'rename',
  'truncate',
  'comment',
  'grant',
  'revoke',
  'vacuum',
  'reindex',
  'cluster',
])

const SETTLED = {
  queryRunState: 'idle',
  queryRunningRange: null,
  queryRunningSql: undefined,
} as const

/** What a grid starts with when it gets other rows. */
export const FRESH_GRID = {
  page: 0,
  sortColumn: null,
  selectedCell: null,
  selectedRows: new Set<number>(),
}
