// What Ketrel knows about the coding agents' models beyond what the agents report: names,
// choices, and the version of the program that each needs. This changes faster than
// Ketrel is released, so newer copies of the file can be fetched.

import { z } from 'zod'
import builtIn from '../cli-model-manifest.json'
import { ModelCapabilities } from './model-list'
import { isOlder, isVersion } from './program-version'
import { isSafeModelName, isSafeOptionId } from './safe-names'

const MAX_MODELS = 200
const MAX_ALIASES = 20

const ModelName = z.string().refine(isSafeModelName, 'is no safe model name')
const OptionId = z.string().refine(isSafeOptionId, 'is no safe option id')
const Version = z.string().trim().refine(isVersion, 'is no version')

const VersionRange = z
  .object({ minVersion: Version.optional(), maxVersionExclusive: Version.optional() })
  .refine(
    ({ minVersion: from, maxVersionExclusive: to }) => !from || !to || isOlder(from, to),
    'no version is left',
  )

const Profile = z.object({
  capabilities: ModelCapabilities.refine(
    ({ optionDescriptors }) =>
      optionDescriptors.every(
        (descriptor) =>
          descriptor.type === 'boolean' || descriptor.options.every(({ id }) => isSafeOptionId(id)),
      ),
    'has an unsafe option id',
  ).optional(),
  adapter: z
    .object({
      claudeCode: z
        .object({
          /** What Claude Code is told for a chosen effort, where it differs; null for nothing. */
          effortMap: z.record(OptionId, OptionId.nullable()).optional(),
          fixedContextWindowTokens: z.number().optional(),
        })
        .optional(),
    })
    .optional(),
})

const Model = z.object({
  slug: ModelName,
  name: z.string().trim().min(1),
  aliases: z.array(ModelName).max(MAX_ALIASES).optional(),
  status: z.enum(['current', 'legacy']),
  badge: z.literal('new').optional(),
  profile: z.string().optional(),
  adapter: z
    .object({
      claudeCode: VersionRange.optional(),
      codex: z.object({ minVersion: Version.optional() }).optional(),
    })
    .optional(),
})
export type ManifestModel = z.infer<typeof Model>

const Catalog = z
  .object({
    defaults: z.object({ chat: ModelName.optional() }).optional(),
    profiles: z.record(z.string(), Profile),
    models: z.array(Model).max(MAX_MODELS),
  })
  .refine(
    ({ models }) => new Set(models.map(({ slug }) => slug)).size === models.length,
    'lists a model twice',
  )
  .refine(
    ({ models, profiles }) =>
      models.every(({ profile }) => profile === undefined || Object.hasOwn(profiles, profile)),
    'lacks the profile of a model',
  )
  .refine(
    ({ defaults, models }) =>
      defaults?.chat === undefined || models.some(({ slug }) => slug === defaults.chat),
    'lacks its default model',
  )

export const ModelManifest = z.object({
  version: z.literal(1),
  updatedAt: z
    .string()
    .refine((date) => !Number.isNaN(Date.parse(date)), 'is no date')
    .optional(),
  providers: z.object({ codex: Catalog, 'claude-code': Catalog }),
})
export type ModelManifest = z.infer<typeof ModelManifest>

/** The copy that this version of Ketrel came with. */
export function builtInManifest(): ModelManifest {
  return ModelManifest.parse(builtIn)
}

/** When it was last edited, in milliseconds; 0 when it does not say. */
export function manifestDate({ updatedAt }: ModelManifest): number {
  return updatedAt === undefined ? 0 : Date.parse(updatedAt)
}
