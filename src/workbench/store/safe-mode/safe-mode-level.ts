// How much does a connection let the user run without asking?

import { SafeModeLevel, type SettingsShape } from '../../../shared/settings/settings-shape'

export const SAFE_MODE_LEVELS = SafeModeLevel.options

export const SAFE_MODE_LABEL: Readonly<Record<SafeModeLevel, { label: string; hint: string }>> = {
  off: { label: 'Off', hint: 'Run everything without asking.' },
  'confirm-dangerous': {
    label: 'Confirm dangerous statements',
    hint: 'DROP, TRUNCATE, DELETE and UPDATE without WHERE ask first.',
  },
  'confirm-writes': {
    label: 'Confirm every write',
    hint: 'Any statement that may write asks first.',
  },
  'confirm-all': { label: 'Confirm every statement', hint: 'Every statement asks first.' },
  'read-only': { label: 'Read-only', hint: 'Statements that write are refused.' },
}

type SafeModeSettings = Pick<SettingsShape, 'safeModeDefault' | 'connectionSafeMode'>

export function effectiveSafeMode(
  { connectionSafeMode, safeModeDefault }: SafeModeSettings,
  connectionId: string | null | undefined,
): SafeModeLevel {
  return (connectionId ? connectionSafeMode[connectionId] : undefined) ?? safeModeDefault
}

export function isProdTagged(
  { connectionTags }: Pick<SettingsShape, 'connectionTags'>,
  connectionId: string | null | undefined,
): boolean {
  return !!connectionId && connectionTags[connectionId] === 'prod'
}
