// On which connection a statement was sent. Taken when a request starts, so that the history and the
// audit log name it even when the user has connected elsewhere by the time of the answer.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import type { ConnectionTag } from '../../shared/settings/settings-shape'

export interface StatementOrigin {
  readonly connectionId: string
  readonly connectionName: string
  readonly user: string
  readonly engine: ConnectionEngine
  readonly tag: ConnectionTag | undefined
}
