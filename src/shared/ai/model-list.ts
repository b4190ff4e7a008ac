// The models that a provider offers, as the model picker lists them.

import { z } from 'zod'

const option = { id: z.string().min(1), label: z.string() }

/** What can be set for a model, such as how much it thinks. */
export const ModelCapabilities = z.object({
  optionDescriptors: z.array(
    z.discriminatedUnion('type', [
      z.object({
        type: z.literal('select'),
        ...option,
        options: z.array(
          z.object({
            ...option,
            description: z.string().optional(),
            isDefault: z.boolean().optional(),
          }),
        ),
        currentValue: z.string().optional(),
      }),
      z.object({ type: z.literal('boolean'), ...option }),
    ]),
  ),
})
export type ModelCapabilities = z.infer<typeof ModelCapabilities>

export const AiModelSchema = z.object({
  id: z.string(),
  name: z.string(),
  vendor: z.string(),
  vendorName: z.string(),
  created: z.number(), // Unix seconds, 0 when unknown
  contextLength: z.number().nullable(),
  promptPrice: z.number().nullable(), // US dollars per million tokens, as completionPrice
  completionPrice: z.number().nullable(),
  tools: z.boolean(),
  vision: z.boolean(),
  free: z.boolean(),
  expires: z.number().nullable(), // Unix seconds
  aliases: z.array(z.string()).optional(),
  shortName: z.string().optional(),
  isDefault: z.boolean().optional(),
  isLegacy: z.boolean().optional(),
  badge: z.literal('new').optional(),
  capabilities: ModelCapabilities.optional(),
})
export type AiModelSchema = z.infer<typeof AiModelSchema>

export const AiModelsResultSchema = z.object({
  models: z.array(AiModelSchema),
  fetchedAt: z.number(), // 0 when there is no list
  source: z.enum(['live', 'cache', 'none']),
  error: z.string().optional(),
  updateRequired: z // current models that the installed program cannot run yet
    .array(
      z.object({
        slug: z.string(),
        name: z.string(),
        minVersion: z.string(),
        badge: z.literal('new').optional(),
      }),
    )
    .optional(),
  origin: z
    .object({ kind: z.enum(['codex', 'ketrel-list']), cliVersion: z.string().optional() })
    .optional(),
})
export type AiModelsResultSchema = z.infer<typeof AiModelsResultSchema>
