// A model of a coding agent as the model picker knows it. What it costs is a matter of the user's plan.

import type { AiCliProvider } from '../../../../shared/ai/cli-agents'
import type { AiModelSchema } from '../../../../shared/ai/model-list'
import { vendorName } from '../../../../shared/ai/model-vendors'
import { UNKNOWN_MODEL } from '../../../../shared/ai/unknown-model'

const VENDORS: Readonly<Record<AiCliProvider, string>> = {
  codex: 'openai',
  'claude-code': 'anthropic',
}

export function agentModel(
  provider: AiCliProvider,
  known: Pick<AiModelSchema, 'id' | 'name'> & Partial<AiModelSchema>,
): AiModelSchema {
  const vendor = VENDORS[provider]
  return {
    vendor,
    vendorName: vendorName(vendor),
    ...UNKNOWN_MODEL,
    vision: true,
    ...known,
  }
}
