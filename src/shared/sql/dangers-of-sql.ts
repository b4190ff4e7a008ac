// Why does safe mode call a statement dangerous? The user reads it in the question before the statement runs.

import {
  ALTERED_TABLE,
  CHANGE,
  destructiveSkeletons,
  keepsRows,
  levelsOf,
  outsideParentheses,
  OWN_WHERE,
  replacesRows,
} from './looks-destructive-sql'
import { skeletonKeyword } from './sql-skeleton'

export type Danger = keyof typeof DANGER_WORDS

export const DANGER_WORDS = {
  newType:
    'Stored values may change with the type of their column: as a whole number, 5.75 becomes 6.',
  dropColumn: 'A column is dropped with all its values.',
  dropConstraint: 'A constraint is dropped.',
  dropIndex: 'An index is dropped.',
  dropDefault: 'The default of a column is dropped.',
  dropRule: 'A rule of a column is dropped.',
  dropTable: 'A table is dropped with all its rows.',
  dropAll: 'Whatever it holds is dropped too.',
  dropOther: 'Whatever still uses what is dropped will fail.',
  rename: 'Whatever still uses the old name will fail.',
  delete: 'Rows are deleted.',
  deleteAll: 'Every row is deleted, as the DELETE has no WHERE of its own.',
  deleteWithoutWhere: 'Rows are deleted, and the DELETE has no WHERE of its own.',
  truncate: 'All rows of a table are deleted.',
  updateAll: 'Every row is changed, as the UPDATE has no WHERE of its own.',
  overwrite: 'Rows that have the same key may be overwritten.',
  other: 'It may change or delete stored data.',
} as const

/** Returns all dangers of one statement, none if it doesn't look destructive. */
export function dangersOfSql(sql: string, engine?: string | null): Danger[] {
  const dangers = destructiveSkeletons(sql, engine).flatMap((skeleton): Danger[] => {
    const found = dangersOfSkeleton(skeleton)
    return found.length > 0 ? found : ['other']
  })
  return [...new Set(dangers)]
}

function dangersOfSkeleton(skeleton: string): Danger[] {
  if (replacesRows(skeleton)) return ['overwrite']
  switch (skeletonKeyword(skeleton)) {
    case 'alter':
      return dangersOfAlter(outsideParentheses(skeleton))
    case 'drop':
      return [DROPPED.find(([words]) => words.test(skeleton))?.[1] ?? 'dropOther']
    case 'delete':
      return [dangerOfDelete(outsideParentheses(skeleton))]
    case 'with': {
      const changes = levelsOf(skeleton).flatMap((level) => CHANGE.exec(level) ?? [])
      return changes.map((change) => (/^delete/.test(change) ? dangerOfDelete(change) : 'other'))
    }
    case 'truncate':
      return ['truncate']
    case 'update':
      return ['updateAll']
    default:
      return ['other']
  }
}

/** Only a WHERE chooses rows. A joined table or a LIMIT may leave some, which nobody has chosen. */
function dangerOfDelete(skeleton: string): Danger {
  if (OWN_WHERE.test(skeleton)) return 'delete'
  return /\b(?:limit|join|using)\b/.test(skeleton) ? 'deleteWithoutWhere' : 'deleteAll'
}

const DROPPED: readonly (readonly [RegExp, Danger])[] = [
  [/^drop (?:temporary )?table\b/, 'dropTable'],
  [/^drop index\b/, 'dropIndex'],
  [/^drop (?:database|schema|owned|tablespace)\b/, 'dropAll'],
]

function dangersOfAlter(skeleton: string): Danger[] {
  const [table, actions] = skeleton.split(ALTERED_TABLE).slice(1)
  if (table === undefined) return [/ rename\b/.test(skeleton) ? 'rename' : 'other']
  if (/\bignore\b/.test(table)) return ['other']
  return actions!.split(',').flatMap((action) => {
    const danger = ACTIONS.find(([words]) => words.test(action))?.[1]
    return danger ?? (keepsRows(action) ? [] : 'other')
  })
}

const ACTIONS: readonly (readonly [RegExp, Danger])[] = [
  [/^ *rename\b/, 'rename'],
  [/^ *drop (?:constraint|check|foreign key|primary key)\b/, 'dropConstraint'],
  [/^ *drop (?:index|key)\b/, 'dropIndex'],
  [/^ *drop (?!partition\b|projection\b|statistics\b)/, 'dropColumn'],
  [/^ *alter (?:column )?\S+ drop default\b/, 'dropDefault'],
  [/^ *alter (?:column )?\S+ drop\b/, 'dropRule'],
  [/^ *(?:alter (?:column )?\S+ (?:set data )?type|modify|change)\b/, 'newType'],
]
