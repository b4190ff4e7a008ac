// What went wrong between this machine and the SSH server. The diagnosis of a failed connect reads the
// fields, so each kind of failure has one of its own.

import type { ErrorInfoSchema } from '../../shared/errors/error-info'

export type SshErrorCode =
  | 'KEY_FILE_SILENT'
  | 'KEY_FILE_UNREADABLE'
  | 'KEY_INVALID'
  | 'KEY_IS_PUBLIC'
  | 'KEY_PASSPHRASE_MISSING'
  | 'KEY_PASSPHRASE_WRONG'
  | 'NO_AGENT'

type SshErrorInfo = Pick<ErrorInfoSchema, 'level' | 'hostKey' | 'syscall'> & {
  readonly code?: SshErrorCode | (string & {}) | undefined
}

export function sshError(message: string, info: SshErrorInfo, cause?: unknown): Error {
  return Object.assign(new Error(message, { cause }), info, { source: 'ssh' as const })
}
