// What opening a connection needs besides the worker: SSH tunnels, attachments of DuckDB sessions, and
// words for a failure.

import type { Duplex } from 'node:stream'
import type { ConnectionConfig, DuckdbAttach } from '../../shared/connections/connection-config'
import type { ConnectionSshConfig } from '../../shared/connections/connection-ssh-config'
import type { SshHostKeyPrompt } from '../../shared/connections/host-key'

export interface TunnelRequest {
  readonly id: string
  readonly ssh: ConnectionSshConfig
  /** Where the tunnel leads to, as seen from the SSH server. */
  readonly host: string
  readonly port: number
}

export interface LocalEnd {
  readonly host: string
  readonly port: number
}

export interface SshTunnels {
  openTunnel(request: TunnelRequest): Promise<LocalEnd>
  /** Also stops one that is still opening; nothing when there is none. */
  closeTunnel(id: string): void
  /** Leaves a tunnel open for a moment, for whoever asks for the same one under another id. */
  handOnTunnel(id: string): void
  closeAllTunnels(): void
  /** A connection through the open tunnel; fails where the far side refuses it. */
  dialTarget(id: string): Promise<Duplex>
  /** Why the last connection through the tunnel was refused on its far side. */
  tunnelForwardError(id: string): Error | undefined
}

type WithoutRequestId<Prompt> = Prompt extends unknown ? Omit<Prompt, 'requestId'> : never
export type HostKeyQuestion = WithoutRequestId<SshHostKeyPrompt>

export interface ConnectionFailure {
  readonly error: unknown
  readonly config: ConnectionConfig
  readonly ssh: ConnectionSshConfig | undefined
  readonly forwardError: Error | undefined
  readonly hasWorked?: boolean // the same address, a moment ago
}

export interface ConnectionServices {
  readonly tunnels: SshTunnels
  /** Why this connection cannot go through a tunnel; undefined when it can. */
  sshUnsupportedReason(config: ConnectionConfig): string | undefined
  /** An error whose message carries the cause and what helps. */
  diagnosedError(failure: ConnectionFailure): Promise<Error>
  /**
   * Fails when a SQLite or DuckDB connection names a file that the user did not choose. The file of the
   * saved connection with the same id needs no new choice.
   */
  assertFilesChosen(config: ConnectionConfig, savedDatabase: string | undefined): Promise<void>
  /** The saved connections that a DuckDB session reads, passwords included. */
  buildDuckdbAttachments(connectionIds: readonly string[]): DuckdbAttach[]
}
