// A model that is not in the list, but was chosen once: shown by what its id says.

import type { AiModelSchema } from '../../../shared/ai/model-list'
import { vendorName, vendorOfId } from '../../../shared/ai/model-vendors'
import { UNKNOWN_MODEL } from '../../../shared/ai/unknown-model'

export function stubModel(id: string): AiModelSchema {
  const vendor = vendorOfId(id)
  const name = vendor ? id.slice(id.indexOf('/') + 1) : ''
  return {
    id,
    name: name || id,
    vendor,
    vendorName: vendorName(vendor),
    ...UNKNOWN_MODEL,
  }
}
