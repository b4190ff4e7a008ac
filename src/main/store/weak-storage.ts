// Without a keyring, Linux protects secrets only with a key that other programs can find. Whether
// that is good enough is the user's decision, asked before the first secret is needed.

import type { DesktopShell } from '../../desktop/desktop-shell'
import { logger } from '../log/logger'
import type { Secrets } from './secrets'
import type { SettingsRows } from './settings-rows'

const ACCEPTED = 'weakSecretStorageAccepted'

const NOT_FOUND = {
  title: 'No system keyring found',
  reason: 'Ketrel cannot reach GNOME Keyring or KWallet.',
  wayOut: 'Install and unlock a keyring (for example gnome-keyring), then restart Ketrel.',
}
/** As it is for people who are logged in without a password. */
const NOT_SET_UP = {
  title: 'The system keyring has no password yet',
  reason: 'It runs, but cannot keep anything before you have chosen its password.',
  wayOut: 'Restart Ketrel and choose one when the system asks for it.',
}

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
  const { title, reason, wayOut } = keychain.isKeyringEmpty ? NOT_SET_UP : NOT_FOUND
  const answer = await dialogs.ask({
    title,
    text: [
      reason,
      'Without a keyring, saved database passwords, SSH keys and API keys are only obscured with a key that every program on this computer knows.',
      `${wayOut} Or continue and store secrets with weak protection.`,
    ].join('\n\n'),
    kind: 'warning',
    buttons: ["Don't store secrets", 'Store with weak protection'],
    defaultButton: 0,
    dismissButton: 0,
  })
  if (answer === 1) rows.write({ [ACCEPTED]: true })
  else secrets.refuseStorage()
}
