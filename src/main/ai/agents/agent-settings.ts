// What do the settings say of a coding agent? Each has its own.

import type { AiCliProvider } from '../../../shared/ai/cli-agents'
import type { SettingsShape } from '../../../shared/settings/settings-shape'
import type { SavedChoices } from './models/run-choices'

/** The program that the user chose, which only the application may set. */
export const PATH_SETTINGS = {
  codex: 'aiCodexPath',
  'claude-code': 'aiClaudeCodePath',
} as const satisfies Record<AiCliProvider, keyof SettingsShape>

export function savedChoices(
  provider: AiCliProvider,
  settings: Readonly<SettingsShape>,
): SavedChoices {
  switch (provider) {
    case 'codex':
      return {
        model: settings.aiCodexModel,
        effort: settings.aiCodexEffort,
        speed: settings.aiCodexServiceTier,
      }
    case 'claude-code':
      return {
        model: settings.aiClaudeCodeModel,
        effort: settings.aiClaudeCodeEffort,
        speed: '',
      }
  }
}
