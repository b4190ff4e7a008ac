// The functions that read SQL, cells and the messages of servers, whatever their length. A test checks that
// no long text can halt them, and `npm run measure` shows how fast they are.

import { isReplaySafeSql } from '../../src/shared/sql/replay-safe-sql'
import { createPrivacyFilter } from '../../src/main/support/privacy-filter'
import { scrubLogLines } from '../../src/main/support/scrub-log-lines'
import { isAgentReadSql } from '../../src/shared/ai/is-agent-read-sql'
import type { ConnectionEngine } from '../../src/shared/connections/connection-config'
import { translatePlaceholders } from '../../src/shared/engines/translate-placeholders'
import { CsvParser } from '../../src/shared/imports/csv-parser'
import { jsonTokens } from '../../src/shared/json-text'
import { maskResultRows } from '../../src/shared/masking/mask-result-rows'
import { withSourceNames } from '../../src/shared/masking/source-names-in-sql'
import { redactRowValues } from '../../src/shared/redaction/redact-row-values'
import { redactSecrets } from '../../src/shared/redaction/redact-secrets'
import { isTxnExemptSql } from '../../src/shared/sql/is-txn-exempt-sql'
import { looksDestructiveSql } from '../../src/shared/sql/looks-destructive-sql'
import { looksLikeWriteSql } from '../../src/shared/sql/looks-like-write-sql'
import { parseDml } from '../../src/shared/sql/parse-dml'
import { findPsqlProblem } from '../../src/shared/sql/psql-script'
import { sqlReadOnlyEscapeReason } from '../../src/shared/sql/read-only-escape-reason'
import { splitSqlStatements } from '../../src/shared/sql/split-statements'
import { sqlSkeleton } from '../../src/shared/sql/sql-skeleton'
import { unsupportedStatementReason } from '../../src/shared/sql/unsupported-statement-reason'
import { losesDecimals } from '../../src/worker/opensearch/loses-decimals'
import { withLocalSettings } from '../../src/worker/postgres/import/local-settings'

const ENGINES: readonly ConnectionEngine[] = ['postgres', 'mysql', 'sqlite', 'duckdb', 'clickhouse']
const ofEachEngine = (read: (sql: string, engine: string) => unknown) => (sql: string) =>
  ENGINES.forEach((engine) => read(sql, engine))

const privacy = createPrivacyFilter({ hosts: ['db.shop.example'], users: ['Ann Lee', 'shop\\ann'] })

/** The functions by what they do. Those of the page are in `page-text-readers.ts`. */
export const textReaders: Readonly<Record<string, (text: string) => unknown>> = {
  'hide the passwords in SQL and messages': redactSecrets,
  'hide row values in a message': redactRowValues,
  'mask a cell': (text) => maskResultRows([{ name: 'note' }], [[text]], { byValue: true }),
  'mask a document': (text) => maskResultRows([{ name: 'note' }], [[`{"a":${text}`]]),
  'find the columns behind aliases': (sql) => withSourceNames(sql, { columns: [] }),
  'hide people and hosts in a log': privacy.text,
  'hide statements in a log': scrubLogLines,
  'reduce SQL to its words': ofEachEngine(sqlSkeleton),
  'split a script': ofEachEngine(splitSqlStatements),
  'judge a statement before it runs': (sql) => {
    looksDestructiveSql(sql)
    looksLikeWriteSql(sql)
    isTxnExemptSql(sql)
    unsupportedStatementReason(sql)
  },
  'judge a statement on a read-only connection': (sql) => sqlReadOnlyEscapeReason('postgres', sql),
  'judge a statement of the assistant': (sql) => isAgentReadSql(sql, 'postgres'),
  'judge a statement that may run twice': (sql) => isReplaySafeSql(`SELECT ${sql}`, 'postgres'),
  'find the table that a statement changes': (sql) => parseDml(`UPDATE t SET ${sql}`),
  'translate placeholders': (sql) => translatePlaceholders(`${sql} $1`, [1]),
  'judge a script for psql': (sql) => findPsqlProblem([sql]),
  'keep the settings of a file to itself': (sql) =>
    withLocalSettings(`SELECT set_config('a', ${sql}`),
  'read a CSV file': (text) =>
    new CsvParser({ delimiter: ',', quote: '"', nullString: '' }).push(text),
  'take JSON apart': jsonTokens,
  'look for rounded numbers in a document': losesDecimals,
}
