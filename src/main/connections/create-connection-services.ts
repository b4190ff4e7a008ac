// The services that opening a connection needs, put together for this run.

import type { SettingsStore, Vault } from '../store/store'
import { assertFilesChosen } from './assert-files-chosen'
import { buildDuckdbAttachments } from './build-duckdb-attachments'
import type { ConnectionServices, HostKeyQuestion } from './connection-services'
import { diagnosedError } from './diagnosis/diagnosed-error'
import { KnownHostKeys } from './known-host-keys'
import { createSshTunnels } from './ssh-tunnels'
import { sshUnsupportedReason } from './ssh-unsupported-reason'

/**
 * Wires the services from the parts handed in: settings and the key question go into one
 * KnownHostKeys, which the tunnels use for as long as they live. The functions that need neither
 * settings nor vault are passed on as they are.
 */
interface Parts {
  readonly settings: Pick<SettingsStore, 'read' | 'setSetting'>
  readonly vault: Pick<Vault, 'getFullConnection' | 'getFullSshConfig'>
  /** Does the user trust this SSH server? */
  readonly askHostKey: (question: HostKeyQuestion) => Promise<boolean>
}

export function createConnectionServices({
  settings,
  vault,
  askHostKey,
}: Parts): ConnectionServices {
  return {
    tunnels: createSshTunnels(new KnownHostKeys(settings, askHostKey)),
    sshUnsupportedReason,
    diagnosedError,
    assertFilesChosen,
    // Binds the two stores here, so that callers pass nothing but the ids of the connections.
    buildDuckdbAttachments: (ids) => buildDuckdbAttachments(ids, { settings, vault }),
  }
}
