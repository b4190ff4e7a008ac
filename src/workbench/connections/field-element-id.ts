// Where in the connection form is the field that a diagnosis names?

import type { ConnectDiagnosisSchema } from '../../shared/connections/connect-test'
import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { opensFile } from '../../shared/engines/engine-facts'

export type DiagnosisField = NonNullable<ConnectDiagnosisSchema['field']>

/** The id of its element; undefined when the form has no such field. */
export function fieldElementId(
  field: string | undefined,
  engine: ConnectionEngine = 'postgres',
): string | undefined {
  switch (field as DiagnosisField | undefined) {
    case 'host':
      return 'conn-host'
    case 'port':
      return 'conn-port'
    case 'user':
      return 'conn-user'
    case 'password':
      return 'conn-password'
    case 'database':
      return opensFile(engine) ? 'conn-file' : 'conn-db'
    case 'ssl':
      return 'conn-ssl'
    case 'ssh':
      return 'ssh-host'
    case undefined:
      return undefined
  }
}
