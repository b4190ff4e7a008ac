// Redacts the passwords in ClickHouse's functions and engines that read other servers. No word says
// which argument is the password, so it is found by its place.

import { SqlPieces } from '../sql/sql-pieces'
import { BLANKS, sqlReading } from '../sql/sql-reading'
import { writePlaceholder, type Placeholder } from './placeholder'

interface Argument {
  readonly start: number
  readonly text: string
}

/** The names in a pattern, and where the password stands, counted from 0. */
type Function = readonly [
  names: string,
  placeOf: (args: readonly Argument[], isDatabase: boolean) => number,
]

const FUNCTIONS: readonly Function[] = [
  // The password follows server, database, table and user. An engine of a whole database names no
  // table, and `shop.orders` names a database and a table at once.
  [
    '(?:materialized)?(?:postgresql|mysql)|mongodb|remote(?:secure)?',
    (args, isDatabase) => (isDatabase || !isText(args[4]) ? 3 : 4),
  ],
  ['redis', (args) => (args.length > 4 ? 4 : 2)],
  // The secret follows the address and the id of the key. The functions for a cluster take its name first.
  ['(?:s3|gcs|oss|cosn)(?:queue)?|iceberg(?:s3)?|deltalake(?:s3)?|hudi', () => 2],
  ['(?:s3|iceberg(?:s3)?|deltalake(?:s3)?|hudi)cluster', () => 3],
  ['azureblobstorage|azurequeue|icebergazure|deltalakeazure', () => 4],
  ['azureblobstoragecluster', () => 5],
]

const CALL = new RegExp(
  `\\b(?:${FUNCTIONS.map(([names]) => `(${names})`).join('|')})[${BLANKS}]{0,20}\\(`,
  'gi',
)
const DATABASE = /\bdatabase\b[^;]{0,200}$/i
const CLICKHOUSE = sqlReading('clickhouse')
const LONGEST_CALL = 5_000 // many unclosed calls would otherwise each be read to the text's end

export function redactFunctionSecrets(sql: string, placeholder: Placeholder): string {
  let redacted = ''
  let copied = 0
  for (const call of sql.matchAll(CALL)) {
    const [, placeOf] = FUNCTIONS[call.slice(1).findIndex((name) => name !== undefined)]!
    const args = argumentsAt(sql, call.index + call[0].length)
    const isDatabase = DATABASE.test(sql.slice(Math.max(0, call.index - 200), call.index))
    const secret = args[placeOf(args, isDatabase)]
    if (!secret || !isText(secret) || NO_SECRET.test(secret.text) || secret.start < copied) continue
    redacted += `${sql.slice(copied, secret.start)}'${writePlaceholder(placeholder, secret.text)}'`
    copied = secret.start + secret.text.length
  }
  return redacted + sql.slice(copied)
}

/** Without a login, the password's place holds the columns, or how the file is compressed. */
const NO_SECRET = /^'(?:auto|none|gz|gzip|zstd?|br|brotli|xz|lzma|lz4|bz2|snappy|[\w`"]+ \w.*)?'$/is

function isText(argument: Argument | undefined): boolean {
  return argument?.text.startsWith("'") === true
}

function argumentsAt(sql: string, open: number): Argument[] {
  const args: Argument[] = []
  const end = Math.min(sql.length, open + LONGEST_CALL)
  const pieces = new SqlPieces(sql, CLICKHOUSE, open)
  let start = open
  let depth = 0
  while (pieces.next() && pieces.start < end) {
    const char = sql[pieces.start]
    if (depth === 0 && (char === ',' || char === ')')) {
      add(pieces.start)
      if (char === ')') return args
      start = pieces.end
    } else if (char === '(') depth++
    else if (char === ')') depth--
  }
  add(end)
  return args

  function add(argumentEnd: number): void {
    const text = sql.slice(start, argumentEnd)
    args.push({ start: argumentEnd - text.trimStart().length, text: text.trim() })
  }
}
