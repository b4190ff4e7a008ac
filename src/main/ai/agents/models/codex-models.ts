// What Codex says of its models, as the model picker shows it. The manifest adds names and which are older.

import type { ModelOption, SelectDescriptor } from '../../../../shared/ai/agent-models'
import type { AiModelSchema, ModelCapabilities } from '../../../../shared/ai/model-list'
import type { ModelManifest } from '../../../../shared/ai/model-manifest'
import { isRecord } from '../../../../shared/is-record'
import { agentModel } from './agent-model'

/**
 * An effort that is missing here is still offered, with its bare id as the label.
 */
const EFFORT_LABELS: ReadonlyMap<string, string> = new Map([
  ['none', 'None'],
  ['minimal', 'Minimal'],
  ['low', 'Low'],
  ['medium', 'Medium'],
  ['high', 'High'],
  ['xhigh', 'Extra High'],
  ['max', 'Max'],
])
/**
 * `effortsOf` drops this effort from the choices even when Codex reports it as supported.
 */
const HIDDEN_EFFORT = 'ultra'

/** The id of the choice that asks Codex for no particular speed. */
export const STANDARD_SPEED = 'default'
/**
 * A note here takes the place of the description that Codex sends for the same tier.
 */
const SPEED_NOTES: ReadonlyMap<string, string> = new Map([
  ['ultrafast', 'Even faster, more expensive'],
])

/**
 * The order counts: the first family with a listed model becomes the default, but only where the
 * manifest's own default is not in the list.
 */
const PREFERRED_MODELS = ['gpt-6-astra', 'gpt-5.6-sol', 'gpt-5.6-terra']
/**
 * Keyed by family, so "openai.gpt-6-astra" gets "medium" just as "gpt-6-astra" does.
 */
const OWN_DEFAULT_EFFORTS: ReadonlyMap<string, string> = new Map([['gpt-6-astra', 'medium']])

/** `pages` are the answers to `model/list`. */
export function codexModels(
  pages: readonly Record<string, unknown>[],
  { providers }: ModelManifest,
): AiModelSchema[] {
  const { models: catalog, defaults } = providers.codex
  const listed = new Map<string, AiModelSchema>()
  for (const model of pages.flatMap(({ data }) => list(data)).flatMap(readModel)) {
    // The first entry of an id wins, and the map keeps the order in which Codex lists its models.
    if (listed.has(model.id)) continue
    const known = catalog.find(({ slug }) => slug === model.id)
    // Without an exact entry, the status comes from the family, but the name does not. If the
    // catalog knows only "gpt-5.6-sol" and marks it legacy, "openai.gpt-5.6-sol" becomes legacy
    // too and keeps the name that `readModel` gave it.
    const { status } = known ?? catalog.find(({ slug }) => slug === familyOf(model.id)) ?? {}
    const name = known?.name ?? model.name
    listed.set(model.id, { ...model, name, ...(status === 'legacy' && { isLegacy: true }) })
  }
  const models = [...listed.values()]
  const preferred =
    models.find(({ id }) => id === defaults?.chat) ??
    PREFERRED_MODELS.map((family) => models.find(({ id }) => familyOf(id) === family)).find(Boolean)
  // Without a preferred model, the default marks that Codex sent stay as they are.
  if (!preferred) return models
  // The mark is taken from all models before one gets it back, so the default of Codex cannot
  // stand beside ours.
  return models.map(({ isDefault: _, ...model }) =>
    model.id === preferred.id ? { ...model, isDefault: true } : model,
  )
}

/** The effort that Ketrel takes by default for a model; undefined where it leaves that to Codex. */
export function ownDefaultEffort(modelId: string): string | undefined {
  return OWN_DEFAULT_EFFORTS.get(familyOf(modelId))
}

/** Some services put their vendor before the name. */
function familyOf(id: string): string {
  // The lookahead leaves other names whole: "openai.gpt-6-astra" becomes "gpt-6-astra", while
  // "openai.other" stays.
  return id.replace(/^openai\.(?=gpt-)/, '')
}

/**
 * Returns one model or none, so that `flatMap` skips entries that are hidden, malformed or without
 * an id.
 */
function readModel(entry: unknown): AiModelSchema[] {
  if (!isRecord(entry) || entry.hidden === true) return []
  const id = text(entry.model) ?? text(entry.id)
  if (!id) return []
  const model = agentModel('codex', {
    id,
    name: spelledOut(text(entry.displayName) ?? id),
    ...(entry.isDefault === true && { isDefault: true }),
    capabilities: capabilitiesOf(entry, id),
  })
  return [model]
}

/** Spells a model's id as a name: "gpt-6-astra" becomes "GPT-6-Astra". */
function spelledOut(name: string): string {
  return name.replace(/^gpt/i, 'GPT').replace(/-[a-z]/g, (afterHyphen) => afterHyphen.toUpperCase())
}

function capabilitiesOf(entry: Record<string, unknown>, id: string): ModelCapabilities {
  const efforts = effortsOf(entry, id)
  const speeds = speedsOf(entry)
  return {
    optionDescriptors: [
      ...(efforts.length > 0 ? [select('effort', 'Reasoning', efforts)] : []),
      ...(speeds.length > 0 ? [select('serviceTier', 'Speed', speeds)] : []),
    ],
  }
}

function select(id: string, label: string, options: ModelOption[]): SelectDescriptor {
  // Stays undefined when no option is the default, and the descriptor then has no `currentValue`
  // at all.
  const currentValue = options.find(({ isDefault }) => isDefault)?.id
  return { id, label, type: 'select', options, ...(currentValue && { currentValue }) }
}

function effortsOf(entry: Record<string, unknown>, modelId: string): ModelOption[] {
  // Our own default goes before that of Codex. If the model does not support it, no effort is
  // marked.
  const usual = ownDefaultEffort(modelId) ?? entry.defaultReasoningEffort
  const ids = list(entry.supportedReasoningEfforts).flatMap((effort) => {
    const id = isRecord(effort) ? text(effort.reasoningEffort) : undefined
    return id && id !== HIDDEN_EFFORT ? [id] : []
  })
  return [...new Set(ids)].map((id) => ({
    id,
    label: EFFORT_LABELS.get(id) ?? id,
    ...(id === usual && { isDefault: true }),
  }))
}

function speedsOf(entry: Record<string, unknown>): ModelOption[] {
  const tiers = list(entry.serviceTiers).flatMap((tier): ModelOption[] => {
    const id = isRecord(tier) ? text(tier.id) : undefined
    // The standard speed is added below, so a tier with its id would appear twice. The second
    // `isRecord` is for the type checker, which does not narrow `tier` through `id`.
    if (!id || id === STANDARD_SPEED || !isRecord(tier)) return []
    const description = SPEED_NOTES.get(id) ?? text(tier.description)
    return [{ id, label: text(tier.name) ?? id, ...(description && { description }) }]
  })
  // Older versions know only their ids.
  const speeds = tiers.length > 0 ? tiers : list(entry.additionalSpeedTiers).flatMap(namedSpeed)
  // Without other speeds there is nothing to choose, so not even the standard one is returned and
  // `capabilitiesOf` leaves the selector out.
  if (speeds.length === 0) return []
  // Some models name another default, but Codex leaves it to us to ask for any speed at all.
  return [{ id: STANDARD_SPEED, label: 'Standard', isDefault: true }, ...speeds]
}

function namedSpeed(id: unknown): ModelOption[] {
  const name = text(id)
  return name ? [{ id: name, label: name === 'fast' ? 'Fast' : name }] : []
}

function list(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : []
}

/**
 * An empty string counts as missing, so that the `??` after a call moves on to the next source.
 */
function text(value: unknown): string | undefined {
  return typeof value === 'string' && value ? value : undefined
}
