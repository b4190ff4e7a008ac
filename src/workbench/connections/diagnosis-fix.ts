// For which failures is the way out one click in the form?

import type { ConnectDiagnosisSchema } from '../../shared/connections/connect-test'
import type { ConnectionForm, TlsForm } from './connection-form'
import type { FormFix } from './form-problems'

/**
 * Returns a function instead of a changed form, so the fix applies to the form as it is at the
 * click.
 */
export function diagnosisFix(
  { cause }: Pick<ConnectDiagnosisSchema, 'cause'>,
  { engine, database }: Pick<ConnectionForm, 'engine' | 'database'>,
): FormFix | undefined {
  switch (cause) {
    case 'tls-needed':
      return withTls('Turn TLS on', 'verify-full')
    case 'tls-unsupported':
      return withTls('Turn TLS off', 'disable')
    case 'tls-mode-refused':
      return withTls('Check the certificate', 'verify-full')
    case 'database-unknown':
      // With the database already set to `postgres`, the fix would change nothing, so none is
      // offered.
      if (engine !== 'postgres' || database === 'postgres') return undefined
      return { label: 'Use postgres', apply: (form) => ({ ...form, database: 'postgres' }) }
    default:
      return undefined
  }
}

function withTls(label: string, mode: TlsForm['mode']): FormFix {
  // Copies `tls` too, which keeps its other settings and leaves the given form untouched.
  return { label, apply: (form) => ({ ...form, tls: { ...form.tls, mode } }) }
}
