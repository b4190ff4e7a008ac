// Which model answers, by the settings? Each provider remembers its own.

import type { AiProvider, SettingsShape } from '../../../shared/settings/settings-shape'

export const MODEL_SETTINGS = {
  openrouter: 'openrouterModel',
  local: 'aiLocalModel',
  codex: 'aiCodexModel',
  'claude-code': 'aiClaudeCodeModel',
} as const satisfies Record<AiProvider, keyof SettingsShape>

/** The id of the chosen model, or for a coding agent another name of it. Empty when none is chosen. */
export function chosenModelId(settings: SettingsShape): string {
  return settings[MODEL_SETTINGS[settings.aiProvider]].trim()
}
