// A model of a coding agent as the model picker knows it. What it costs is a matter of the user's plan.

import type { AiCliProvider } from '../../../../shared/ai/cli-agents'
import type { AiModelSchema } from '../../../../shared/ai/model-list'
import { vendorName } from '../../../../shared/ai/model-vendors'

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
    created: 0,
    contextLength: null,
    promptPrice: null,
    completionPrice: null,
    tools: true,
    vision: true,
    free: false,
    expires: null,
    ...known,
  }
}
