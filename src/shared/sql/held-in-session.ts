// Which temporary tables and locks does a statement leave in its session? They are gone when the connection
// breaks, and the next UPDATE then finds another table of the same name. A pooler hands them to other programs.

import { EXECUTED_COMMENT, sqlSkeletonWithNames } from './sql-skeleton'

export interface Held {
  /** The same in the statement that gives it up, or its beginning where that gives up all of the kind. */
  readonly name: string
  readonly isReleased: boolean
}

export function heldInSession(sql: string, engine: string): readonly Held[] {
  if (engine !== 'postgres' && engine !== 'mysql') return []
  const skeleton = sqlSkeletonWithNames(sql, engine).replaceAll(EXECUTED_COMMENT, '').trim()
  const [, made] = MAKES_TABLE.exec(skeleton) ?? SELECTS_INTO.exec(skeleton) ?? []
  if (made !== undefined) {
    return /\bon commit drop\b/.test(skeleton) ? [] : [{ name: plain(made), isReleased: false }]
  }
  const [drops] = DROPS.exec(skeleton) ?? []
  if (drops !== undefined) {
    const names = skeleton.slice(drops.length).replace(/ (?:cascade|restrict)$/, '')
    return names.split(',').map((name) => ({ name: plain(name), isReleased: true }))
  }
  if (RELEASES_ALL.test(skeleton)) return [{ name: ALL_LOCKS, isReleased: true }]
  const lock = LOCKS[engine]
  if (!lock.test(skeleton)) return []
  // A skeleton hides texts, and the keys may be some.
  return [...sql.matchAll(new RegExp(lock, 'gi'))].map(([, releases, key = '']) => {
    return { name: `${ALL_LOCKS} ${key.trim()}`, isReleased: releases !== undefined }
  })
}

const TEMPORARY = '(?:local |global )?temp(?:orary)? '
const NAME = '("[^"]+"|`[^`]+`|[^\\s(,;]+)'
const MAKES_TABLE = new RegExp(
  `^create (?:or replace )?${TEMPORARY}(?:table|(?:recursive )?view) (?:if not exists )?${NAME}`,
)
const SELECTS_INTO = new RegExp(`^(?:select|with)\\b.* into ${TEMPORARY}(?:table )?${NAME}`)
const DROPS = /^drop (?:temporary )?(?:table|view) (?:if exists )?/
const ALL_LOCKS = 'lock'
const RELEASES_ALL = /\b(?:pg_advisory_unlock_all|release_all_locks) ?\(/
const LOCKS = {
  postgres: /\bpg_(?:try_)?advisory_(un)?lock(?:_shared)?\s?\(([^)]*)/i,
  mysql: /\b(?:get|(release))_lock\s?\(([^),]*)/i,
}

function plain(name: string): string {
  return name.trim().replace(/^pg_temp\.|["`;]/g, '')
}
