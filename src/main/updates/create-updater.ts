// Puts the updater together for this installation, or one that never does anything: a checkout is updated by
// whoever works on it, and KETREL_DISABLE_UPDATER is for administrators.

import type { DesktopShell } from '../../desktop/desktop-shell'
import { noUpdateLaunch } from '../../shared/updates/update-status'
import { logger } from '../log/logger'
import { chooseInstaller } from './choose-installer'
import { readUpdateSettings } from './update-settings'
import { Updater, type UpdaterParts, type UpdateService } from './updater'

/**
 * What the caller has to bring; createUpdater works out the processor, the settings and the
 * installation itself.
 */
type HostPart = 'mainWindow' | 'push' | 'activeConnectionId' | 'workspace'

interface Host extends Pick<UpdaterParts, HostPart> {
  readonly shell: DesktopShell
}

export function createUpdater(host: Host): UpdateService {
  const { facts, startAgain } = host.shell
  const { env, execPath: program, arch: processor } = process
  // Only the exact value `1` switches the updater off. This returns before the settings are read
  // and an installer is chosen, so a checkout does neither.
  if (!facts.packaged || env.KETREL_DISABLE_UPDATER === '1') {
    const reason = facts.packaged ? 'KETREL_DISABLE_UPDATER=1' : 'dev build'
    logger.info(`[updater] skipped — ${reason}`)
    return switchedOff
  }
  return new Updater({
    ...host,
    processor,
    settings: readUpdateSettings(facts.resourcesFolder),
    installation: chooseInstaller({ facts, env, program, processor, startAgain }),
  })
}

/**
 * Fills the whole UpdateService interface, so callers need no special case: the status stays idle,
 * a check resolves with that same status, and an install resolves without having done anything.
 */
const switchedOff: UpdateService = {
  status: { kind: 'idle' },
  start() {},
  takeLaunchInfo: () => noUpdateLaunch,
  check: async () => switchedOff.status,
  install: async () => {},
  pagePrepared() {},
  installAtQuit: async () => {},
}
