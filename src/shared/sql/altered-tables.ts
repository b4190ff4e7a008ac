// Which tables and views does a statement change the structure of? Nothing else has to be read again then, and
// a database can have thousands. There is no answer where others may change along with them, or where it cannot
// be told for certain: an old structure on the screen is worse than a wait.

import { hasUnknownCall } from './function-calls'
import { codeStart } from './sql-reading'
import { EXECUTED_COMMENT, sqlSkeleton } from './sql-skeleton'

const NAME = String.raw`(?:"[^"]+"|\x60[^\x60]+\x60|[a-z_][\w$]*)`
const HEAD = new RegExp(
  [
    `create (?:or replace )?(?:(?:unlogged|temp|temporary) )?(table) IF_EXISTS`,
    `create (?:or replace )?(?:materialized )?view IF_EXISTS`,
    `(alter) table IF_EXISTS(?:only )?`,
    `drop (?:table|view|materialized view) IF_EXISTS`,
    `create (?:unique )?index (?:concurrently )?IF_EXISTS(?:(?!on )${NAME} )?on (?:only )?`,
    `drop index IF_EXISTS${NAME} on `,
  ]
    .join('|')
    .replaceAll('IF_EXISTS', '(?:if (?:not )?exists )?')
    .replaceAll(' ', String.raw`\s+`),
  'iy',
)
const NAMED = new RegExp(String.raw`(?:${NAME}\.)?(${NAME})(?=[\s(,;*]|$)\s*(,\s*)?`, 'iy')

const CASCADES = /(?<!\bon (?:delete|update) )\bcascade\b/
// These may also change other tables: a partition adds foreign keys to the tables that refer to the whole.
const ALTERS_OTHERS = /\b(?:rename(?! column\b)|schema|partitions?|inherit|all in)\b/

/** Returns the names of the tables and views without their schema, in each spelling that the server may have stored. */
export function alteredTables(sql: string, engine: string | undefined): string[] | undefined {
  if (engine !== 'postgres' && engine !== 'mysql') return undefined // the others read everything soon
  HEAD.lastIndex = codeStart(sql, engine)
  const head = HEAD.exec(sql)
  if (!head) return undefined
  const [, creates, alters] = head
  const skeleton = sqlSkeleton(sql, engine)
  const isUnclear =
    skeleton.includes(EXECUTED_COMMENT) ||
    /;./.test(skeleton) ||
    CASCADES.test(skeleton) ||
    (alters !== undefined && ALTERS_OTHERS.test(skeleton)) ||
    (creates !== undefined && (skeleton.includes(' partition of ') || mayCall(skeleton)))
  if (isUnclear) return undefined

  const names: string[] = []
  NAMED.lastIndex = HEAD.lastIndex
  for (let comma: string | undefined = ','; comma !== undefined;) {
    const named = NAMED.exec(sql)
    if (!named) return undefined
    names.push(...spellings(named[1]!, engine))
    comma = named[2]
  }
  return names
}

/** Whether a table is made of a query that may call a function which alters any other. */
function mayCall(skeleton: string): boolean {
  const query = /\bas[ (]*(?:select|with|table|values|execute)\b/.exec(skeleton)
  if (!query) return false
  return query[0].endsWith('execute') || hasUnknownCall(skeleton.slice(query.index))
}

function spellings(name: string, engine: string): string[] {
  const isQuoted = /^["`]/.test(name)
  const text = isQuoted ? name.slice(1, -1) : name
  if (engine === 'postgres') return [isQuoted ? text : text.toLowerCase()]
  return [...new Set([text, text.toLowerCase()])] // a setting of the server decides
}
