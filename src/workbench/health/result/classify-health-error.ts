// Why could a check not run? In two or three words, for the badge beside its title.

import { errorInfoOf } from '../../../shared/errors/error-info'
import { errorText } from '../../../shared/errors/error-text'

export type HealthErrorKind = 'privilege' | 'missing' | 'timeout' | 'other'

export interface HealthError {
  readonly kind: HealthErrorKind
  readonly badge: string
  readonly message: string // the server's own words
}

/** How PostgreSQL and we ourselves say that a statement took too long, or was stopped. */
const STOPPED = ['57014', 'STATEMENT_CANCELLED', 'STATEMENT_TIMED_OUT', 'REQUEST_TIMED_OUT']

// What the servers say, since they have no codes in common. The first rule that matches counts. Missing rights come first, since their messages may also contain words
// of the later rules.
const RULES: readonly [RegExp, HealthErrorKind, badge: string][] = [
  [
    /permission denied|must be (?:a )?(?:superuser|owner|member)|insufficient privilege|not allowed to/i,
    'privilege',
    'needs pg_monitor',
  ],
  [
    /noperm|no permissions|unauthorized|security_exception|forbidden|\b40[13]\b/i,
    'privilege',
    'needs permission',
  ],
  [
    /pg_stat_statements must be loaded|shared_preload_libraries/i,
    'missing',
    'pg_stat_statements not loaded',
  ],
  [
    /does not exist|unknown command|err unknown|no such|not found|\b404\b/i,
    'missing',
    'unavailable',
  ],
  [/lock timeout/i, 'timeout', 'a table is locked'],
  [/statement timeout|canceling statement|timed out|timeout/i, 'timeout', 'timed out'],
]

export function classifyHealthError(error: unknown): HealthError {
  const message = errorText(error).trim()
  if (STOPPED.includes(errorInfoOf(error)?.code ?? '')) {
    return { kind: 'timeout', badge: 'timed out', message }
  }
  const [, kind, badge] = RULES.find(([words]) => words.test(message)) ?? [/./, 'other', 'failed']
  return { kind, badge, message }
}
