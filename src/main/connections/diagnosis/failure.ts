// What is known about a failed connect, and what a diagnosis makes of it.

import type { ConnectDiagnosisSchema } from '../../../shared/connections/connect-test'
import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import type { ConnectionSshConfig } from '../../../shared/connections/connection-ssh-config'
import type { ErrorInfoSchema } from '../../../shared/errors/error-info'

export interface Failure {
  readonly config: ConnectionConfig
  readonly ssh: ConnectionSshConfig | undefined
  readonly info: ErrorInfoSchema
  readonly message: string
  /** The code of the socket, of TLS, or one of our own; also where only the message names it. */
  readonly code: string | undefined
  /** Why the far side of the tunnel refused the connection. */
  readonly forwardError: Error | undefined
  /** How far a test has come before: the port accepted a connection, or TLS is up. */
  readonly reached: 'tcp' | 'tls' | undefined
  /** Whether a session at this address was only lost, so that its port is the right one. */
  readonly hasWorked: boolean
}

export type Diagnosis = Omit<ConnectDiagnosisSchema, 'raw'>

export function addressOf({ host, port }: Pick<ConnectionConfig, 'host' | 'port'>): string {
  return `“${host}:${port}”`
}

export function isThisMachine(host: string): boolean {
  return /^(?:localhost|127\.|\[?::1|\/)/.test(host)
}

/** What a Mac needs before programs reach others in the same network; undefined elsewhere. */
export function localNetworkConsent(platform = process.platform): string | undefined {
  if (platform !== 'darwin') return undefined
  return 'If it is in your local network, allow the program that started Ketrel, such as Terminal, in System Settings → Privacy & Security → Local Network.'
}

/** Returns the fixes that apply: a condition that does not hold leaves `false` or `undefined` in the list. */
export function fixes(...sentences: (string | false | undefined)[]): string[] {
  return sentences.filter((sentence) => typeof sentence === 'string')
}

/** Returns how to correct a host field that holds more than a host, such as a whole address. */
export function typingSlip(host: string): string | undefined {
  if (/\s/.test(host)) return 'Remove the blank in the host; it may stand at its end.'
  if (/[/@]/.test(host)) return 'Enter the name alone, without “https://” and without a path.'
  return /:\d+$/.test(host) ? 'Enter the port in its own field.' : undefined
}
