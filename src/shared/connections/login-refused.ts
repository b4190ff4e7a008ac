// Did a connect fail because the server took neither the name nor the password? It would refuse the same login again, and
// many servers lock an account after a few refusals. So nobody but the user may try once more.

import type { ConnectDiagnosisSchema } from './connect-test'

export function isLoginRefused(diagnosis: ConnectDiagnosisSchema | null): boolean {
  const { cause, field } = diagnosis ?? {}
  return field === 'password' || field === 'user' || cause === 'ssh-login'
}
