// How the page changes settings: each key with its whole new value, and the SSH secrets to forget. An
// empty secret in a patch means "unchanged", so forgetting one needs words of its own.

import { z } from 'zod'
import type { SettingsShape } from './settings-shape'

export const SshSecretField = z.enum(['password', 'privateKey', 'passphrase'])
export type SshSecretField = z.infer<typeof SshSecretField>

// By connection id.
export const ClearSshSecrets = z
  .record(z.string(), z.array(SshSecretField))
  .default({})
  .catch(() => ({}))
export type ClearSshSecrets = z.infer<typeof ClearSshSecrets>

export type SettingsPatch = Partial<SettingsShape> & { clearSshSecrets?: ClearSshSecrets }
