// Did a connect fail because the server took neither the name nor the password? It would refuse the same login again, and
// many servers lock an account after a few refusals. So nobody but the user may try once more.

import { errorInfoOf } from '../errors/error-info'
import { errorText } from '../errors/error-text'
import type { ConnectDiagnosisSchema } from './connect-test'

const REFUSED_BY_CLICKHOUSE = ['192', '193', '194', '516']
const BLOCKED_ACCOUNT = [3118, 3955, 4150, 4151] // of MySQL and MariaDB, which give no state of their own

export function isLoginRefused(diagnosis: ConnectDiagnosisSchema | null): boolean {
  const { cause, field } = diagnosis ?? {}
  return field === 'password' || field === 'user' || cause === 'ssh-login'
}

/** The same of what a driver of PostgreSQL, MySQL or ClickHouse threw. "Too many connections" is no such refusal. */
export function isRefusedLogin(error: unknown): boolean {
  const { code = '', sqlstate = code, errno } = errorInfoOf(error) ?? {}
  if (errno !== undefined && BLOCKED_ACCOUNT.includes(errno)) return true
  // A pooler of PostgreSQL has one state for all that it refuses.
  if (sqlstate === '08P01') return /authentication failed/i.test(errorText(error))
  // It refuses the network, before it has asked for a password.
  if (sqlstate === '28000' && /pg_hba\.conf/.test(errorText(error))) return false
  return sqlstate.startsWith('28') || REFUSED_BY_CLICKHOUSE.includes(code)
}
