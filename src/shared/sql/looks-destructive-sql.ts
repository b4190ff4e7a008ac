// Does a statement destroy enough to ask the user first?

import { clickhouseDestroys } from './clickhouse-changes'
import {
  explainAnalyzes,
  explainTarget,
  hasInOrder,
  skeletonKeyword,
  skeletonsToJudge,
} from './sql-skeleton'

export function looksDestructiveSql(sql: string, engine?: string | null): boolean {
  return destructiveSkeletons(sql, engine).length > 0
}

/** Returns the skeletons of what destroys so much. */
export function destructiveSkeletons(sql: string, engine?: string | null): string[] {
  const judge = engine === 'clickhouse' ? clickhouseDestroys : destroys
  return skeletonsToJudge(sql, engine).filter(judge)
}

function destroys(skeleton: string): boolean {
  const has = (words: RegExp) => words.test(skeleton)
  if (replacesRows(skeleton)) return true
  switch (skeletonKeyword(skeleton)) {
    case 'update':
      return !OWN_WHERE.test(outsideParentheses(skeleton))
    case 'alter':
      return has(/\b(discard|drop|exchange|rename|truncate)\b/) || mayChangeRows(skeleton)
    case 'copy':
      return /\bfrom\b/.test(outsideParentheses(skeleton)) || has(CHANGE_WITHIN)
    case 'with':
      return has(CHANGE)
    case 'analyze': {
      const within = MARIADB_STATEMENT_WITHIN.exec(skeleton)?.[1]
      return within !== undefined && destroys(within)
    }
    case 'execute':
      return has(/^execute immediate\b/) // its text may be put together
    case 'prepare': {
      const statement = preparedStatement(skeleton)
      return has(/^prepare \S+ from\b/) || (!/^prepare\b/.test(statement) && destroys(statement))
    }
    case 'explain': {
      const target = explainTarget(skeleton).replace(/^format ?= ?\S+ /, '')
      return explainAnalyzes(skeleton) && skeletonKeyword(target) !== 'explain' && destroys(target)
    }
    default:
      return (has(STATEMENT) && !has(HARMLESS)) || has(CHANGE_WITHIN)
  }
}

/** Finds the first change in a statement that begins with WITH. */
export const CHANGE = /(?<!\bfor (?:no key )?|\. ?)\b(?:delete|update|merge|truncate)\b.*/

/** An INSERT may also overwrite the rows that have the same key, and an UPDATE of SQLite delete them. */
export function replacesRows(skeleton: string): boolean {
  return REPLACES.test(skeleton) || hasInOrder(skeleton, /\bon conflict\b/, /\bdo update\b/)
}

const REPLACES =
  /\bon duplicate key update\b|\b(?:insert|update) or replace\b|\breplace (?:low_priority |delayed )?into\b/

/** What begins with a word in plain letters. The gate is also asked about commands, such as pg_restore. */
const STATEMENT = /^\(*[a-z]+\b/

const BEFORE_KIND = [
  'temp|temporary|recursive|trusted|procedural|aggregate|constraint',
  String.raw`algorithm ?= ?\w+|definer ?= ?\S+(?: ?\(\))?|sql security \w+`,
].join('|')

// Servers have many statements that destroy without a DROP or DELETE in front, and get more with each version. So only
// those count as harmless that are known to destroy nothing.
const HARMLESS = new RegExp(
  String.raw`^\(*(?:${[
    'select|from|values|table|show|describe|desc|summarize|pivot|unpivot|help|handler|get|insert',
    String.raw`create(?! or replace\b)|drop temporary`,
    `create or replace (?:(?:${BEFORE_KIND}) )*(?:view|function|procedure|trigger|event|rule)`,
    'create or replace (?:macro|language|package|secret)',
    'set|use|start|commit|end|rollback|abort|savepoint|release|xa|declare|open|fetch|move|close',
    'begin(?! not atomic)|reset(?! (?:master|slave|replica|binary|persist))|deallocate|discard',
    'lock|unlock|listen|unlisten|notify|comment|grant|revoke|security|signal|resignal|kill|flush',
    'analyse|vacuum|reindex|cluster|refresh|checkpoint|check|checksum|optimize|repair|cache',
    String.raw`attach|detach|install|load(?! (?:data|xml)\b.*\breplace\b)|pragma|export|import`,
  ].join('|')})\b`,
)

/**
 * Whether an ALTER TABLE may write stored values anew. As whole numbers, 5.75 becomes 6 in every row, and another engine
 * of MySQL may keep no rows at all.
 */
function mayChangeRows(skeleton: string): boolean {
  const [table, actions] = outsideParentheses(skeleton).split(ALTERED_TABLE).slice(1)
  if (table === undefined) return false
  if (/\bignore\b/.test(table)) return true // deletes the rows that a new key doesn't allow twice
  return !actions!.split(',').every(keepsRows)
}

/** Judges one action of an ALTER TABLE. */
export function keepsRows(action: string): boolean {
  return KEEPS_ROWS.test(action) && !OTHER_ENGINE.test(action)
}

/** MySQL needs no comma before it: `COMMENT = 'x' ENGINE = BLACKHOLE`. A column may have the same name. */
const OTHER_ENGINE = /\bengine ?=|(?<!\b(?:add|column|exists|alter|rename) )\bengine \S+ *$/

export const ALTERED_TABLE =
  /^(alter (?:(?:online|ignore|foreign) )*table )(?:if exists )?(?:only )?[^\s.]+(?: ?\. ?[^\s.]+)* (?:\* )?(?:nowait |wait \d+ )?/
const KEEPS_ROWS = new RegExp(
  String.raw`^ *(?:${[
    String.raw`alter (?:column )?\S+ (?:set (?!data\b)|reset|restart|add)|alter (?:index|check|constraint)`,
    String.raw`set|reset|add|validate|enable|disable|force|no|inherit|of|not|owner|replica|cluster|attach|detach`,
    'comment|auto_increment|order|algorithm|lock|default|row_format|analyze|check|optimize',
  ].join('|')})\b|^ *$`,
)

/** A WHERE of the statement itself, and no column or label of this name. */
export const OWN_WHERE = /(?<!(?:\.|\bas) ?)\bwhere\b/

/** Returns what stands in no parentheses, where only the words of the statement itself are, without quoted names. */
export function outsideParentheses(skeleton: string): string {
  return levelsOf(skeleton)[0]!
}

/** Returns that first, and then the same for each pair of parentheses. */
export function levelsOf(skeleton: string): string[] {
  const levels = ['']
  const open = [0]
  for (const piece of skeleton.replace(/`[^`]*`/g, '"_"').split(/([()])/)) {
    if (piece === '(') open.push(levels.push('') - 1)
    else if (piece === ')') open.pop()
    else if (open.length > 0) levels[open.at(-1)!] += `${piece} `
  }
  return levels
}

// MariaDB runs the statement that follows these words.
const MARIADB_STATEMENT_WITHIN =
  /^analyze(?: format ?= ?\S+)? ((?:delete|insert|replace|update|with|drop|truncate|alter|call)\b.*)/

// A statement may hold another one in parentheses that changes rows, however it begins itself. The columns
// of a table may have the same names.
const CHANGE_WITHIN = /\( ?(delete from|merge into|update [^(),;]{1,300} set)\b/

/**
 * Returns the statement in `PREPARE name (types) AS statement`. It is judged now, since
 * nobody is asked when it is executed.
 */
function preparedStatement(skeleton: string): string {
  return skeleton.replace(/^prepare [^\s(]+ ?(?:\([^()]*(?:\([^()]*\)[^()]*)*\) ?)?as /, '')
}
