// A model that is not in the list, but was chosen once: shown by what its id says.

import type { AiModelSchema } from '../../../shared/ai/model-list'
import { vendorName, vendorOfId } from '../../../shared/ai/model-vendors'

export function stubModel(id: string): AiModelSchema {
  const vendor = vendorOfId(id)
  const name = vendor ? id.slice(id.indexOf('/') + 1) : ''
  return {
    id,
    name: name || id,
    vendor,
    vendorName: vendorName(vendor),
    created: 0,
    contextLength: null,
    promptPrice: null,
    completionPrice: null,
    tools: true,
    vision: false,
    free: false,
    expires: null, // nothing speaks against tools
  }
}
