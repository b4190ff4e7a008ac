// Why can the check not tell what a statement locks or changes? Saying nothing would look like "no locks".

import { looksLikeWriteSql } from '../../../shared/sql/looks-like-write-sql'
import { tokenize } from '../../../shared/sql/tokenize'
import type { KnownTables } from './known-tables'
import type { DdlStatement } from './parse-ddl'

/**
 * Returns the end of a sentence that begins with the statement, or undefined for a statement that was read or
 * is harmless.
 */
export function uncheckedReason(
  code: string,
  ddl: DdlStatement | undefined,
  known: KnownTables,
): string | undefined {
  if (dropsByCascade(code)) {
    return 'may drop more than it names: CASCADE reaches views, materialized views and whatever else depends on it.'
  }
  if (ddl?.kind === 'other' && ddl.index && !known.ofIndex(ddl.index.name)) {
    return 'builds an index whose table is not known.'
  }
  if (ddl) return undefined
  if (/^execute\b/i.test(code)) return 'runs SQL that is only put together as it runs.'
  if (/^do\b/i.test(code)) return 'is a block that cannot be read.'
  const calls = /^(?:select|with|values|table|perform|call)\b/i.test(code)
  if (!calls) {
    const isAssignment = /^[\w.]+\s*:?=/.test(code) // within a block
    return isAssignment || HARMLESS.test(code) ? undefined : 'is of a kind that is not read.'
  }
  if (/^call\b/i.test(code) || callsOwnFunction(code, known)) {
    return 'calls a function of this database, which may do anything.'
  }
  return /^with\b/i.test(code) && looksLikeWriteSql(code, 'postgres')
    ? 'changes rows within WITH.'
    : undefined
}

/** Whether the statement drops what depends on its object. ON DELETE CASCADE does not: it is about rows. */
function dropsByCascade(code: string): boolean {
  if (!/^(?:drop|alter)\b/i.test(code)) return false
  const tokens = tokenize(code) ?? []
  return tokens.some(
    ({ lower }, index) =>
      lower === 'cascade' && !/^(?:delete|update)$/.test(tokens[index - 1]?.lower ?? ''),
  )
}

function callsOwnFunction(code: string, known: KnownTables): boolean {
  const tokens = tokenize(code) ?? []
  return tokens.some(
    ({ type, text }, index) =>
      (type === 'word' || type === 'qident') &&
      tokens[index + 1]?.text === '(' &&
      known.isOwnFunction(text),
  )
}

const HARMLESS = new RegExp(
  '^(?:' +
    [
      'set|reset|show|savepoint|release|rollback|start|grant|revoke|comment|security label|listen|unlisten',
      'notify|prepare|deallocate|discard|declare|fetch|move|close|checkpoint|load|explain(?! [^;]*\\banaly[sz]e)',
      'create (?:or replace )?(?:type|domain|function|procedure|aggregate|schema|sequence|extension|role|user)',
      'create (?:or replace )?(?:group|operator|cast|collation|conversion|language|text search|server|foreign data)',
      'create (?:temp|temporary|unlogged) sequence',
      'alter (?:role|user|group|database|default privileges|function|procedure|routine|aggregate|schema|sequence)',
      'alter (?:operator|server|extension|collation|text search|domain|type|language|index|foreign data)',
      'drop (?:type|domain|function|procedure|routine|aggregate|sequence|extension|role|user|group|operator)',
      'drop (?:cast|collation|conversion|language|text search|server|foreign data|publication|subscription|statistics)',
      'copy [^;]*\\bfrom\\s+stdin', // adds rows, as INSERT does
      // Statements of a block that only concern its own variables and messages.
      'raise|return|null|exit|continue|assert|get|open',
    ].join('|') +
    ')\\b',
  'i',
)
