// At which element of the form is a diagnosis shown? It names the tunnel as one field, but the form has rows
// for the key, its passphrase and the password.

import type { ConnectDiagnosisSchema } from '../../shared/connections/connect-test'
import type { ConnectionForm, SshLogin } from './connection-form'
import { fieldElementId } from './field-element-id'

const LOGIN_ELEMENT: Readonly<Record<SshLogin, string>> = {
  agent: 'ssh-login',
  keyFile: 'ssh-key-file',
  keyText: 'ssh-key-text',
  password: 'ssh-password',
}

export function diagnosedElementId(
  { cause, field }: Pick<ConnectDiagnosisSchema, 'cause' | 'field'>,
  { engine, ssh }: ConnectionForm,
): string | undefined {
  if (cause === 'ssh-passphrase') return 'ssh-passphrase'
  const isOfLogin = cause === 'ssh-key' || (cause === 'ssh-login' && ssh.login === 'password')
  return isOfLogin ? LOGIN_ELEMENT[ssh.login] : fieldElementId(field, engine)
}
