// What a link, the command line, the file manager or a drop on the window asks of the running application, and how the command-line launcher is
// installed.

import type { PickedFile } from '../bridge/page-hooks'
import type { ConnectionConfig } from '../connections/connection-config'
import type { DataFilePickResult } from '../data-files/data-file-pick-result'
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
  | 'bootstrapSql'
  | 'connectTimeoutSeconds'
>

/** Files that were dropped on the window, or that the user opens with Ketrel from elsewhere. */
export interface ChosenFiles {
  readonly kind: 'files'
  readonly data: DataFilePickResult
  readonly scripts: readonly PickedFile[]
}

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
  | ChosenFiles
  | { readonly kind: 'error'; readonly message: string }

export interface LauncherStatus {
  readonly platform: 'darwin' | 'win32' | 'linux'
  readonly scriptPath: string
  readonly installedAt: string | null
  readonly instructions: string | null // how to install it by hand, where the user has to
  readonly message?: string // after an attempt to install
}
