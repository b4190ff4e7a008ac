// Which tables wait for a vacuum or an analyze?

import { isTrue, numberOf, numberOrNull, textOf, type CheckRow } from '../../result/cell-values'
import { countText, percentText, timeText } from '../../result/figures'
import { worstStatus, type HealthFinding, type HealthTable } from '../../result/health-result'
import { singleQuoted } from '../../../../shared/engines/text-literals'
import { qualifiedName } from '../../../../shared/sql/postgres-names'
import type { PgCheck } from '../pg-check'
import { ofUsers } from '../system-schemas'

/**
 * Reads the 50 tables with the most dead tuples and turns each row into a TableState, which feeds
 * both the findings and the table. One table can yield two findings, one from vacuumFinding and
 * one from analyzeFinding. Each action carries a query made by stillSo that repeats the main
 * condition of its finding in SQL, so a limit changed in one form has to be changed in the other.
 */
const MANY_DEAD = 1_000
const MANY_CHANGED = 1_000
const STALE_SECONDS = 7 * 86_400
const JUST_NOW_SECONDS = 60

// The same limits as below, asked again right before a fix: somebody else may have mended the table meanwhile.
const IS_BLOATED = `s.n_dead_tup >= ${MANY_DEAD} AND s.n_dead_tup * 10 >= s.n_live_tup + s.n_dead_tup`
/**
 * A table with 20,000 live rows needs 4,000 changes, one with 3,000 needs the minimum of 1,000.
 * The division drops the fraction here but not in analyzeFinding, so this form is never the
 * stricter of the two.
 */
const IS_STALE = `s.n_mod_since_analyze >= greatest(${MANY_CHANGED}, s.n_live_tup / 5)`
/**
 * The server keeps the option as it was typed, so the pattern accepts the short forms of false and
 * off too, in any case. A table without options gives unnest no rows and counts as not left out.
 */
const IS_LEFT_OUT = `EXISTS (SELECT 1 FROM unnest(c.reloptions) o
    WHERE o ~* '^autovacuum_enabled=(f.*|off?|no?|0)$')`

/**
 * greatest ignores nulls in PostgreSQL, so an age is that of the latest run, manual or automatic,
 * and is null only when neither is recorded.
 */
export const vacuum: PgCheck = {
  id: 'maint-vacuum',
  title: 'Vacuum, analyze and dead tuples',
  tab: 'maintenance',
  tile: 'Dead tuples and vacuum',
  sql: `SELECT s.schemaname AS schema_name, s.relname AS table_name, s.n_live_tup, s.n_dead_tup,
  s.n_mod_since_analyze,
  extract(epoch FROM now() - greatest(s.last_vacuum, s.last_autovacuum))::float8 AS vacuum_age_s,
  extract(epoch FROM now() - greatest(s.last_analyze, s.last_autoanalyze))::float8 AS analyze_age_s,
  ${IS_LEFT_OUT} AS autovacuum_off
FROM pg_stat_user_tables s JOIN pg_class c ON c.oid = s.relid WHERE ${ofUsers('s.schemaname')}
ORDER BY s.n_dead_tup DESC LIMIT 50`,
  interpret(rows) {
    const tables = rows.map(tableState)
    const findings = tables
      .flatMap((table) => [vacuumFinding(table), analyzeFinding(table)])
      .filter((finding) => finding !== undefined)
    return {
      status: worstStatus(findings),
      summary:
        findings.length > 0
          ? `${findings.length} table(s) need attention`
          : 'Vacuum and analyze are current',
      findings,
      table: tableOf(tables),
    }
  },
}

interface TableState {
  readonly name: string
  /**
   * Goes into SQL statements, while name is for display and for the ids of findings.
   */
  readonly qualified: string
  readonly live: number
  readonly dead: number
  readonly changed: number // since the last analyze
  readonly vacuumAge: number | null // in seconds; null when it never was
  readonly analyzeAge: number | null
  readonly isLeftOut: boolean // autovacuum is disabled for it
}

function tableState(row: CheckRow): TableState {
  const [schema, table] = [textOf(row.schema_name), textOf(row.table_name)]
  return {
    name: `${schema}.${table}`,
    qualified: qualifiedName(schema, table),
    live: numberOf(row.n_live_tup),
    dead: numberOf(row.n_dead_tup),
    changed: numberOf(row.n_mod_since_analyze),
    vacuumAge: numberOrNull(row.vacuum_age_s),
    analyzeAge: numberOrNull(row.analyze_age_s),
    isLeftOut: isTrue(row.autovacuum_off),
  }
}

function vacuumFinding(table: TableState): HealthFinding | undefined {
  const { name, qualified, live, dead, changed, vacuumAge, isLeftOut } = table
  // The test for 0 avoids dividing 0 by 0 on an empty table. With 9,000 live and 1,000 dead rows
  // the share is 10 percent, just enough for a warning, and the SQL form agrees: 1,000 * 10 >=
  // 10,000. With 7,000 live and 3,000 dead it is 30 percent and critical.
  const share = dead === 0 ? 0 : (dead / (live + dead)) * 100
  if (dead >= MANY_DEAD && share >= 10) {
    const last = vacuumAge === null ? 'never recorded' : ageText(vacuumAge)
    const reason = isLeftOut ? '; autovacuum is disabled on this table' : ''
    // Explains why rows are still dead right after a vacuum, or the fix would seem to have done nothing.
    const isKept = vacuumAge !== null && vacuumAge < JUST_NOW_SECONDS
    const hint = isKept
      ? ' What a vacuum leaves, an open transaction, a replication slot or a prepared transaction may still need.'
      : ''
    return {
      id: `dead:${name}`,
      status: share >= 30 ? 'crit' : 'warn',
      title: `${name} has ${countText(dead)} dead tuples (${percentText(share, 0)})`,
      evidence: `${countText(live)} live, ${countText(dead)} dead; last vacuum ${last}${reason}.${hint}`,
      action: {
        label: 'VACUUM (ANALYZE)',
        sql: `VACUUM (ANALYZE, VERBOSE) ${qualified};`,
        reason: stillSo(qualified, IS_BLOATED),
      },
    }
  }
  // Reached only when dead rows are below the limits above, so a table never gets both findings of
  // this method. With no dead or changed rows, nothing has piled up yet and the disabled
  // autovacuum is not reported.
  if (!isLeftOut || dead + changed === 0) return undefined
  return {
    id: `avoff:${name}`,
    status: 'warn',
    title: `Autovacuum is disabled on ${name}`,
    evidence: `${countText(dead)} dead tuples, ${countText(changed)} rows changed since the last ANALYZE.`,
    action: {
      label: 'Re-enable autovacuum',
      sql: `ALTER TABLE ${qualified} RESET (autovacuum_enabled);`,
      reason: stillSo(qualified, IS_LEFT_OUT),
    },
  }
}

function analyzeFinding(table: TableState): HealthFinding | undefined {
  const { name, qualified, live, changed, analyzeAge } = table
  const isStale = analyzeAge === null || analyzeAge > STALE_SECONDS
  // All three conditions must hold. With 10,000 live rows and 2,500 changes, a table passes the
  // limit of 2,000 and is reported if its last analyze was 8 days ago, but not if it was 3 days
  // ago.
  if (live < 1_000 || changed < Math.max(MANY_CHANGED, live / 5) || !isStale) return undefined
  const last = analyzeAge === null ? 'never analyzed' : ageText(analyzeAge)
  return {
    id: `analyze:${name}`,
    status: 'warn',
    title: `${name} statistics are stale`,
    evidence: `${countText(changed)} rows changed since the last ANALYZE (${last}); the planner may choose bad plans.`,
    action: {
      label: 'ANALYZE',
      sql: `ANALYZE ${qualified};`,
      reason: stillSo(qualified, IS_STALE),
    },
  }
}

/**
 * The condition may use only the aliases s and c. to_regclass gives null for a table that is gone,
 * so the query then answers false where a cast to regclass would raise an error.
 */
function stillSo(table: string, condition: string): string {
  return `SELECT EXISTS (SELECT 1 FROM pg_stat_user_tables s JOIN pg_class c ON c.oid = s.relid
  WHERE c.oid = to_regclass(${singleQuoted(table)}) AND ${condition})`
}

function tableOf(tables: readonly TableState[]): HealthTable {
  const ageOrNever = (age: number | null) => (age === null ? 'never' : ageText(age))
  return {
    columns: [
      { key: 'name', label: 'Table', width: 240 },
      { key: 'live', label: 'Live', align: 'right', width: 90 },
      { key: 'dead', label: 'Dead', align: 'right', width: 90 },
      { key: 'vacuum', label: 'Last vacuum', align: 'right', width: 110 },
      { key: 'analyze', label: 'Last analyze', align: 'right', width: 110 },
    ],
    rows: tables.map(({ name, live, dead, vacuumAge, analyzeAge }) => ({
      name,
      live: countText(live),
      dead: countText(dead),
      vacuum: ageOrNever(vacuumAge),
      analyze: ageOrNever(analyzeAge),
    })),
  }
}

/**
 * Ages are in seconds throughout, as the query returns them, and become milliseconds only here for
 * timeText.
 */
function ageText(seconds: number): string {
  return `${timeText(seconds * 1_000)} ago`
}
