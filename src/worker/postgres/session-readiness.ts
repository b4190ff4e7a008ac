// What must happen before a statement may run on a session of PostgreSQL? A new one gets our settings and the user's
// bootstrap SQL, and one that was used before is tried when it was silent for long, and takes the user's time limit.
// It is done here for the user's session and the application's own, so that both behave alike.

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { setsSearchPath, type Pooling } from '../../shared/connections/pooling'
import { errorWithCode } from '../../shared/errors/error-code'
import { errorInfoOf } from '../../shared/errors/error-info'
import { errorText } from '../../shared/errors/error-text'
import { isServerAnswer } from '../../shared/errors/server-answer'
import { splitSqlStatements } from '../../shared/sql/split-statements'
import { answerInTime } from '../patient-connect'
import { PatientWait } from '../patient-wait'
import { settledWithin } from '../settled-within'
import { hungUp } from '../statement-refusals'
import { guarded, TELLS_WRITES, TELLS_WRITES_BY_NAME, type GuardedRun } from './guarded-run'
import { STARTED_AT } from './leftover-session'
import { refuseSessionStatement } from './pooling'
import { reportedSetting } from './reported-settings'
import { REACHES_FILES } from './refuse-hidden-sql'
import type { PostgresSession } from './session'

/** What a session's readiness depends on; the configuration changes with every connect. */
export interface ReadiedConnection {
  config(): ConnectionConfig
  liveness(): { readonly idleProbeAfterMs: number; readonly probeTimeoutMs: number }
  /** Refuses or guards what a read-only connection or its pooler does not allow. */
  guard(session: PostgresSession, sql: string): Promise<GuardedRun>
  /** The session is dead. */
  lose(session: PostgresSession, reason: string): void
}

export class SessionReadiness {
  readonly patience = new PatientWait()
  #statementTimeoutMs = 0 // the user's; without one, the server's own limits hold
  /** How long this line takes there and back. */
  roundTripMs = 0

  constructor(private readonly connection: ReadiedConnection) {}

  /** The time to add for a login on this line, several seconds when the server is far away. */
  get loginMs(): number {
    return ROUND_TRIPS_OF_A_LOGIN * this.roundTripMs
  }

  /** Learns what a new session is and can, and sets it up for us. Resolves to the server's version. */
  async prepare(session: PostgresSession): Promise<string | undefined> {
    const { client } = session
    const { processID } = client as unknown as { processID: number | null }
    const isReadOnly = this.connection.config().readOnly === true
    const askedAt = performance.now()
    const hasOtherDates = !(reportedSetting(client, 'DateStyle') ?? 'ISO').startsWith('ISO')
    const hasOtherIntervals =
      (reportedSetting(client, 'IntervalStyle') ?? 'postgres') !== 'postgres'
    const params = [processID, isReadOnly, hasOtherDates, hasOtherIntervals]
    const prepare = (sql: string) => session.ask(sql, params)
    const preparing = prepare(PREPARE_SQL).catch((error: unknown) => {
      if (errorInfoOf(error)?.code !== INSUFFICIENT_PRIVILEGE) throw error
      return prepare(PREPARE_WITHOUT_CATALOGUES_SQL)
    })
    const { rows } = await answerInTime(preparing)
    this.roundTripMs = Math.min(Math.round(performance.now() - askedAt), LONGEST_ROUND_TRIP_MS)
    const [pid, startedAt, isOwn, version, number, ...known] = rows[0] ?? []
    const [tellsWrites, reachesFiles, seesFunctions] = known
    session.backend = { pid: pid as number, startedAt: startedAt as string }
    session.isPooled = isOwn === false
    session.serverVersion = Number(number)
    session.tellsWrites = tellsWrites === true
    session.reachesFiles = reachesFiles === true
    session.seesFunctions = seesFunctions === true
    return version as string | undefined
  }

  async runBootstrapSql(session: PostgresSession, pooling: Pooling | undefined): Promise<void> {
    for (const statement of splitSqlStatements(this.connection.config().bootstrapSql ?? '')) {
      try {
        if (pooling === 'transaction') {
          if (setsSearchPath(statement)) continue // the user is told
          refuseSessionStatement(statement)
        }
        await guarded(await this.connection.guard(session, statement), () => session.run(statement))
      } catch (error) {
        const preview = statement.replace(/\s+/g, ' ').slice(0, 80)
        const message = errorText(error)
        const told = `Bootstrap SQL failed at "${preview}": ${message}`
        throw errorWithCode('BOOTSTRAP_FAILED', told, { cause: error })
      }
    }
  }

  /**
   * Makes sure that a session which was used before is alive and has the user's time limit. When all that follows
   * only reads, that goes along with the question whether it is alive. A change has to wait for the answer, or nobody
   * could say whether it had reached a session that turns out to be dead.
   */
  async ensure(session: PostgresSession, onlyReads = () => false): Promise<void> {
    const idleMs = Date.now() - session.lastAnswerAt
    const isAborted = session.txnState === 'error' // it answers everything with the same error
    if (idleMs >= this.connection.liveness().idleProbeAfterMs && !isAborted) {
      if (onlyReads()) session.startTrial = () => this.#startTrial(session)
      else await this.probe(session)
    }
    if (session.liftedTimeout !== undefined && !isAborted) {
      await exchangeTimeout(session, session.liftedTimeout)
      session.liftedTimeout = undefined
    }
    // Within a transaction, a rollback would undo the new limit.
    if (session.txnState === 'none') await this.applyTimeout(session)
  }

  /** Sets the user's time limit, unless the session has it. */
  async applyTimeout(session: PostgresSession): Promise<void> {
    const timeoutMs = this.#statementTimeoutMs
    if (session.appliedTimeoutMs === timeoutMs) return
    if (!session.isPooled) {
      const before = await exchangeTimeout(session, timeoutMs ? `${timeoutMs}` : session.ownTimeout)
      if (session.appliedTimeoutMs === 0) session.ownTimeout = before
    }
    session.appliedTimeoutMs = timeoutMs
  }

  /** Fails when the session does not answer, which is then lost, unless it holds a transaction of the user. */
  async probe(session: PostgresSession): Promise<void> {
    const { probeTimeoutMs } = this.connection.liveness()
    const answer = session.run('SELECT 1').catch((error: unknown) => {
      if (!isServerAnswer(errorInfoOf(error))) throw error
    })
    if (session.holdsTransaction) return this.patience.until(answer)
    if (!(await settledWithin(probeTimeoutMs, answer))) {
      this.connection.lose(session, hungUp(probeTimeoutMs))
    }
    await answer
  }

  #startTrial(session: PostgresSession): () => void {
    if (session.holdsTransaction) return () => {}
    const { probeTimeoutMs } = this.connection.liveness()
    const hangUp = () => this.connection.lose(session, hungUp(probeTimeoutMs))
    const timer = setTimeout(hangUp, probeTimeoutMs)
    return () => clearTimeout(timer)
  }

  /**
   * Sets the user's limit. Each session applies it at its next checkout, since one may be busy until the
   * user commits.
   */
  setStatementTimeout(timeoutMs: number): void {
    this.#statementTimeoutMs = Math.max(0, Math.floor(timeoutMs))
  }

  /** Lets a session's statements take as long as they need, until it is checked out again. */
  async liftTimeout(session: PostgresSession): Promise<void> {
    if (session.isPooled) session.appliedTimeoutMs = 0
    else if (session.txnState !== 'error') {
      const before = await exchangeTimeout(session, '0')
      if (before !== '0') session.liftedTimeout ??= before
    }
  }
}

/** Resolves to the limit that was there before. */
async function exchangeTimeout(session: PostgresSession, timeout: string): Promise<string> {
  const { rows } = await session.ask(
    `SELECT current_setting('statement_timeout'), set_config('statement_timeout', $1, false)`,
    [timeout],
  )
  return String(rows[0]?.[0] ?? '0')
}

const ROUND_TRIPS_OF_A_LOGIN = 8 // with TLS, and a question after it
const LONGEST_ROUND_TRIP_MS = 1_000
const INSUFFICIENT_PRIVILEGE = '42501'

// `is_own` means that the session has the server process that it was promised at the login, or that the server names
// none. Only such a session gets the settings. The first four let dates, intervals, bytes and fractions come in the same
// forms for every role, since an exported file would else mean something else elsewhere; `ISO` leaves it to the user
// whether the day or the month comes first. With the last, newer servers notice after a few seconds when we are gone, and
// stop the statement.
const prepareSql = ({ tellsWrites, reachesFiles, seesFunctions, ...login }: KnownByLogin) => `
  SELECT pg_backend_pid(), ${STARTED_AT}, is_own, version(),
    current_setting('server_version_num')::int4, ${tellsWrites}, ${reachesFiles}, ${seesFunctions},
    CASE WHEN is_own THEN set_config('bytea_output', 'hex', false) END,
    CASE WHEN is_own AND $3::boolean THEN set_config('DateStyle', 'ISO', false) END,
    CASE WHEN is_own AND $4::boolean THEN set_config('IntervalStyle', 'postgres', false) END,
    CASE WHEN is_own AND current_setting('server_version_num')::int4 >= 120000
      AND current_setting('extra_float_digits')::int4 < 1
    THEN set_config('extra_float_digits', '1', false) END,
    CASE WHEN is_own AND $2::boolean THEN set_config('default_transaction_read_only', 'on', false) END,
    CASE WHEN is_own AND version() LIKE '%linux%' AND ${login.neverChecksClient}
    THEN set_config('client_connection_check_interval', '5s', false) END
  FROM (SELECT pg_backend_pid() <= 0 OR COALESCE(pg_backend_pid() = $1::int4, true) AS is_own) AS session
  LEFT JOIN ${login.activity} ON pid = pg_backend_pid()`

interface KnownByLogin {
  readonly tellsWrites: string
  readonly reachesFiles: string
  readonly seesFunctions: string
  readonly neverChecksClient: string
  readonly activity: string
}

const PREPARE_SQL = prepareSql({
  tellsWrites: TELLS_WRITES,
  reachesFiles: REACHES_FILES,
  seesFunctions: 'true',
  neverChecksClient: `EXISTS (
    SELECT FROM pg_settings WHERE name = 'client_connection_check_interval' AND setting = '0')`,
  activity: 'pg_stat_activity',
})

// For a login that may not read those catalogues. Nobody knows then which roles it may take, so it counts as one
// that reaches the server's files.
const PREPARE_WITHOUT_CATALOGUES_SQL = prepareSql({
  tellsWrites: TELLS_WRITES_BY_NAME,
  reachesFiles: 'true',
  seesFunctions: `has_table_privilege('pg_catalog.pg_proc', 'SELECT')`,
  neverChecksClient: `current_setting('client_connection_check_interval', true) = '0'`,
  activity: 'pg_stat_get_activity(pg_backend_pid())',
})
