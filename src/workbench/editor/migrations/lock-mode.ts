// The locks that PostgreSQL takes on tables, from the weakest to the strongest, and whom each one holds up.

export const LOCK_MODES = [
  'ACCESS SHARE',
  'ROW SHARE',
  'ROW EXCLUSIVE',
  'SHARE UPDATE EXCLUSIVE',
  'SHARE',
  'SHARE ROW EXCLUSIVE',
  'EXCLUSIVE',
  'ACCESS EXCLUSIVE',
] as const

export type LockMode = (typeof LOCK_MODES)[number]

export function strongerLock(one: LockMode, other: LockMode): LockMode {
  return LOCK_MODES.indexOf(one) >= LOCK_MODES.indexOf(other) ? one : other
}

export type Blocked = 'reads and writes' | 'writes' | 'schema changes' | 'nothing'

/** What other sessions cannot do meanwhile. */
export function blockedBy(mode: LockMode): Blocked {
  switch (mode) {
    case 'ACCESS EXCLUSIVE':
      return 'reads and writes'
    case 'EXCLUSIVE':
    case 'SHARE ROW EXCLUSIVE':
    case 'SHARE':
      return 'writes'
    case 'SHARE UPDATE EXCLUSIVE':
      return 'schema changes'
    case 'ROW EXCLUSIVE':
    case 'ROW SHARE':
    case 'ACCESS SHARE':
      return 'nothing'
  }
}

export function holdsUpApplications(mode: LockMode): boolean {
  const blocked = blockedBy(mode)
  return blocked === 'reads and writes' || blocked === 'writes'
}
