// What the model picker says of a model of which little more than its id is known. Nothing speaks against tools.

import type { AiModelSchema } from './model-list'

export const UNKNOWN_MODEL = {
  created: 0,
  contextLength: null,
  promptPrice: null,
  completionPrice: null,
  tools: true,
  vision: false,
  free: false,
  expires: null,
} satisfies Partial<AiModelSchema>
