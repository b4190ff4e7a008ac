// Which program, model and options do the settings hold for a coding agent? Each agent has settings of its own.

import type { AiCliProvider } from '../../../shared/ai/cli-agents'
import type { SettingsShape } from '../../../shared/settings/settings-shape'
import type { SavedChoices } from './models/run-choices'

/** The settings with the path of the program that the user chose. Only the application may change them. */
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
