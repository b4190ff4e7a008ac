// What a model has to know of an engine's SQL. Small models write PostgreSQL or MySQL whatever they are asked
// for, so each engine names the few things that they get wrong.

import type { SqlEngine } from '../../../shared/engines/engine-caps'

/**
 * Both texts are pasted into prompts for chats and agents, so a change here reaches all of them.
 */
export interface SqlFlavour {
  /**
   * Stands in the middle of sentences, as in "Write SQLite SQL.", so it has to read as a plain
   * name.
   */
  readonly name: string
  /**
   * Whole sentences on a single line, because one prompt puts them into a bullet and others append
   * them to a sentence.
   */
  readonly advice: string
}

/**
 * The Record type demands an entry for every SqlEngine, so a new engine does not compile until its
 * advice is written.
 */
const FLAVOURS: Record<SqlEngine, SqlFlavour> = {
  postgres: {
    name: 'Postgres',
    advice:
      'Put names with capitals, blanks or hyphens in double quotes, texts in single quotes. Use ILIKE ' +
      "to ignore case, date_trunc('month', d) to group by month, now() - interval '7 days' for " +
      'relative dates, and cast to numeric before dividing whole numbers.',
  },
  sqlite: {
    name: 'SQLite',
    advice:
      'There is no ILIKE (LIKE ignores case), no date_trunc and no interval: use ' +
      "strftime('%Y-%m', d) and date('now', '-7 days'). Multiply by 1.0 before dividing whole " +
      'numbers.',
  },
  mysql: {
    name: 'MySQL/MariaDB',
    advice:
      'Put unusual names in backticks, never in double quotes. There is no ILIKE (LIKE usually ' +
      "ignores case), no :: cast and no date_trunc: use CAST(…), DATE_FORMAT(d, '%Y-%m') and " +
      'NOW() - INTERVAL 7 DAY. Join texts with CONCAT.',
  },
  clickhouse: {
    name: 'ClickHouse',
    advice:
      'Group dates with toStartOfMonth(d) or toStartOfDay(d), count distinct values with uniqExact(x), ' +
      'count under a condition with countIf(…). Change rows with ALTER TABLE … UPDATE … WHERE, delete ' +
      'them with ALTER TABLE … DELETE WHERE.',
  },
  duckdb: {
    name: 'DuckDB',
    advice:
      'It reads most of the SQL of Postgres: double quotes around unusual names, ILIKE, ' +
      "date_trunc('month', d), now() - INTERVAL 7 DAY. / divides to a fraction, // to a whole number.",
  },
}

/**
 * Returns the shared entry, not a copy. An engine of the wider chat type has to pass isSqlEngine
 * first, as there is no fallback for others.
 */
export function sqlFlavour(engine: SqlEngine): SqlFlavour {
  return FLAVOURS[engine]
}
