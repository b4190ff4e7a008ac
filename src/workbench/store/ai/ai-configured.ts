// Has the user set up the assistant, so that it can be asked? Until then, its screens say how to do that.

import type { SettingsShape } from '../../../shared/settings/settings-shape'

export function aiConfigured({
  aiProvider,
  aiLocalModel,
  hasOpenrouterApiKey = false,
  hasClaudeApiKey = false,
}: SettingsShape): boolean {
  switch (aiProvider) {
    case 'codex':
    case 'claude-code':
      return true
    case 'local':
      return aiLocalModel.trim() !== ''
    case 'openrouter':
      return hasOpenrouterApiKey || hasClaudeApiKey
  }
}
