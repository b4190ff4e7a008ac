/*
 * Checks which label `agentTraits` gives for various settings and what `storedOption` stores. Both
 * tests share descriptors built by `select`, and a model that offers effort and speed stands
 * beside one made without them.
 */
import { expect, test } from 'vitest'
import type { SelectDescriptor } from '../../../shared/ai/agent-models'
import type { AiModelSchema } from '../../../shared/ai/model-list'
import { SettingsShape } from '../../../shared/settings/settings-shape'
import { agentTraits, storedOption } from './agent-traits'
import { stubModel } from './stub-model'

/**
 * The id of an option is its label in lower case, and only the chosen one carries `isDefault`.
 */
const select = (id: string, labels: string[], chosen: string): SelectDescriptor => ({
  id,
  label: id,
  type: 'select',
  options: labels.map((label) => ({
    id: label.toLowerCase(),
    label,
    ...(label === chosen && { isDefault: true }),
  })),
})
const effort = select('effort', ['Low', 'High'], 'High')
const speed = select('serviceTier', ['Standard', 'Fast'], 'Standard')
/**
 * Can be found by id, by alias or as the default when no model is chosen.
 */
const smart: AiModelSchema = {
  ...stubModel('smart-5'),
  aliases: ['smart'],
  isDefault: true,
  capabilities: { optionDescriptors: [effort, speed] },
}
const plain = stubModel('plain')

// A speed is named only when it is not the default, so the first case gives "High" alone. An
// unknown effort falls back to the default. Claude Code ignores the speed saved for Codex, and
// OpenRouter has no traits.
test.each<[Partial<SettingsShape>, string | undefined]>([
  [{ aiProvider: 'codex' }, 'High'],
  [{ aiProvider: 'codex', aiCodexEffort: 'low', aiCodexServiceTier: 'fast' }, 'Low · Fast'],
  [{ aiProvider: 'codex', aiCodexEffort: 'unheard-of' }, 'High'],
  [{ aiProvider: 'codex', aiCodexModel: 'plain' }, undefined],
  [{ aiProvider: 'codex', aiCodexModel: 'not listed' }, undefined],
  [{ aiProvider: 'claude-code', aiClaudeCodeModel: 'SMART', aiCodexServiceTier: 'fast' }, 'High'],
  [{ aiProvider: 'openrouter', openrouterModel: 'smart-5' }, undefined],
])('%o offers %s', (settings, label) => {
  const all = { ...SettingsShape.parse({}), ...settings }
  // `plain` comes first, so picking simply the first model would fail the cases without a chosen
  // one.
  expect(agentTraits(all, [plain, smart])?.label).toBe(label)
})

test('the default is stored as nothing', () => {
  // "High" is the default of `effort` and becomes empty; "low" is stored as it is.
  expect(['low', 'high'].map((id) => storedOption(effort, id))).toEqual(['low', ''])
})
