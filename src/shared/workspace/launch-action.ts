// What a link or the command line asks of the running application, and how the command-line launcher is
// installed.

import type { ConnectionConfig } from '../connections/connection-config'
import type { ImportPickResult } from '../imports/import-job'

export type ConnectionPrefill = Pick<
  ConnectionConfig,
  | 'name'
  | 'engine'
  | 'host'
  | 'port'
  | 'database'
  | 'user'
  | 'password'
  | 'ssl'
  | 'tls'
  | 'readOnly'
>

export type LaunchAction =
  | { readonly kind: 'connect'; readonly prefill: ConnectionPrefill }
  | { readonly kind: 'workspace' } // already open in the application process
  | {
      readonly kind: 'import'
      readonly file: ImportPickResult
      readonly into: ConnectionPrefill
      readonly schema?: string
      readonly table: string
    }
  | { readonly kind: 'error'; readonly message: string }

export interface LauncherStatus {
  readonly platform: 'darwin' | 'win32' | 'linux'
  readonly scriptPath: string
  readonly installedAt: string | null
  readonly instructions: string | null // how to install it by hand, where the user has to
  readonly message?: string // after an attempt to install
}
