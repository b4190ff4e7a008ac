// Says what kind of error a database gave, without a word of its text, which may quote values.

import { beginningOf } from '../../../shared/redaction/beginning-of'

/** Returns the kind of error with its SQLSTATE code: the one that the message names, or else the usual one. */
export function describeDbErrorSafely(wholeMessage: string): string {
  const message = beginningOf(wholeMessage).split('\nCONTEXT: ', 1)[0]! // which names functions
  const explicit = NAMED_CODE.exec(message)?.[1]?.toUpperCase()
  const rule = RULES.find(([words]) => words.test(message))
  const [, usual, label] = rule ?? [undefined, '', 'the statement failed']
  const code = explicit ?? usual
  return code ? `${label} (${code})` : label
}

// What stands behind the bare word "code" may be a value.
const NAMED_CODE = /\bsql ?state[\s:=]+['"(]?([a-z\d]{5})\b/i

/** The first rule whose words are in the message applies. */
const RULES: readonly (readonly [words: RegExp, code: string, label: string])[] = [
  [
    /duplicate key|duplicate entry|unique constraint|unique violation|already exists.*key/i,
    '23505',
    'duplicate key',
  ],
  [/foreign key/i, '23503', 'foreign key violation'],
  [
    /not[ -]null|null value in column|cannot be null|may not be null/i,
    '23502',
    'not-null violation',
  ],
  [/check constraint|violates check/i, '23514', 'check constraint violation'],
  [
    /permission denied|access denied|not authorized|insufficient privilege/i,
    '42501',
    'permission denied',
  ],
  [/read[ -]only/i, '25006', 'the connection or transaction is read-only'],
  [/syntax error|parse error|mismatched input|unexpected token/i, '42601', 'syntax error'],
  [
    /(?<!\bof )(?:relation|table|view)\b.*does not exist|no such table|doesn'?t exist.*table|unknown table/i,
    '42P01',
    'table does not exist',
  ],
  [/column\b.*does not exist|no such column|unknown column/i, '42703', 'column does not exist'],
  [/does not exist|no such|unknown function|unknown identifier/i, '42883', 'object does not exist'],
  [
    /invalid input|out of range|invalid value|invalid syntax for type|cannot cast|conversion failed|data truncat/i,
    '22P02',
    'invalid value',
  ],
  [/division by zero/i, '22012', 'division by zero'],
  [/deadlock/i, '40P01', 'deadlock'],
  [
    /timeout|timed out|canceling statement|cancell?ed|interrupted/i,
    '57014',
    'the statement timed out or was cancelled',
  ],
  [/safe run/i, '', 'another Safe Run is waiting'],
  [
    /connection (?:changed|lost|closed|terminated)|connect(?:ion)? (?:refused|reset)/i,
    '08006',
    'connection problem',
  ],
]
