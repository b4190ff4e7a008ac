// Without a keyring, Linux protects secrets only with a key that other programs can find. Whether
// that is good enough is the user's decision, asked before the first secret is needed.

import type { DesktopShell } from '../../desktop/desktop-shell'
import { logger } from '../log/logger'
import type { Secrets } from './secrets'
import type { SettingsRows } from './settings-rows'

const ACCEPTED = 'weakSecretStorageAccepted'

type Desktop = Pick<DesktopShell, 'keychain' | 'dialogs' | 'facts'>

export async function confirmWeakSecretStorage(
  { keychain, dialogs, facts }: Desktop,
  rows: SettingsRows,
  secrets: Secrets,
): Promise<void> {
  if (facts.platform !== 'linux' || !/^(basic_text|unknown)$/.test(keychain.backend)) return
  logger.warn(
    `[ketrel] vault: no system keyring (backend ${keychain.backend}); secrets would use a fixed key`,
  )
  if (rows.get(ACCEPTED) === true) return
  const answer = await dialogs.ask({
    title: 'No system keyring found',
    text: [
      'Ketrel cannot reach GNOME Keyring or KWallet.',
      'Without a keyring, saved database passwords, SSH keys and API keys are only obscured with a key that every program on this computer knows.',
      'Install and unlock a keyring (for example gnome-keyring), then restart Ketrel. Or continue and store secrets with weak protection.',
    ].join('\n\n'),
    kind: 'warning',
    buttons: ["Don't store secrets", 'Store with weak protection'],
    defaultButton: 0,
    dismissButton: 0,
  })
  if (answer === 1) rows.write({ [ACCEPTED]: true })
  else secrets.refuseStorage()
}
