// The rows of the model picker, for one state of its search and its tabs.

import type { AiModelSchema, AiModelsResultSchema } from '../../../shared/ai/model-list'
import { MAIN_VENDORS } from '../../../shared/ai/model-vendors'
import type { AiProvider } from '../../../shared/settings/settings-shape'
import { groupForVendor } from './model-families'
import { isNamed, looksLikeModelId, searchModels } from './search-models'
import { stubModel } from './stub-model'

/** Each key occurs once in a list. */
export type PickerItem =
  | { readonly kind: 'model'; readonly key: string; readonly model: AiModelSchema }
  | { readonly kind: 'typed'; readonly key: string; readonly id: string } // an id that is not listed
  | LegacyToggle
  | { readonly kind: 'header'; readonly key: string; readonly label: string }
  | { readonly kind: 'update'; readonly key: string; readonly name: string; readonly needs: string }

/**
 * The row that opens and closes a fold. Its group is the name looked up in openGroups, and count
 * is the size of the fold whether it is open or not.
 */
export interface LegacyToggle {
  readonly kind: 'legacy'
  readonly key: string
  readonly group: string
  readonly label: string
  readonly count: number
  readonly isOpen: boolean
}

/**
 * What the highlight can rest on and Enter can activate. Headings and models that need an update
 * are only read.
 */
export type SelectableItem = Exclude<PickerItem, { kind: 'header' | 'update' }>

export function isSelectable(item: PickerItem): item is SelectableItem {
  return item.kind !== 'header' && item.kind !== 'update'
}

/**
 * All that the rows depend on, the time included, so equal input gives equal rows. Favourites and
 * recents are ids and may name models that are no longer listed.
 */
export interface PickerInput {
  readonly provider: AiProvider
  readonly models: readonly AiModelSchema[]
  readonly updateRequired?: AiModelsResultSchema['updateRequired']
  readonly query: string
  readonly tab: string // START_TAB, a main vendor or OTHER_VENDORS
  readonly openGroups: ReadonlySet<string>
  readonly visionOnly: boolean
  readonly favorites: readonly string[]
  readonly recents: readonly string[]
  readonly currentId: string
  readonly now: number // milliseconds
}

export const START_TAB = 'start'
export const OTHER_VENDORS = 'other'
/**
 * Names the single fold of an agent's list, which has no vendor tab to name it after.
 */
const AGENT_GROUP = 'agent'

const MAX_FOUND = 100
/**
 * Below Recent, at least this many new models are shown if there are enough; see startItems.
 */
const NEWEST = 6
const NEWEST_OF_VENDOR = 2

/**
 * A search goes through all usable models and ignores the tab. Without one, the provider decides
 * the layout. The switch has no default, so a new provider shows up as a type error.
 */
export function buildPickerItems(input: PickerInput): PickerItem[] {
  const { provider, query, tab } = input
  const models = usableModels(input)
  if (query.trim()) return foundItems(input, models)
  switch (provider) {
    case 'codex':
    case 'claude-code':
      return agentItems(input, models)
    case 'local':
      return rows(models)
    case 'openrouter':
      return tab === START_TAB ? startItems(input, models) : vendorItems(input, models)
  }
}

export interface RailVendor {
  readonly id: string
  readonly name: string
  readonly count: number
}

/** Returns the tabs for the vendors that have models. */
export function railVendors(input: Pick<PickerInput, 'models' | 'visionOnly'>): RailVendor[] {
  const models = usableModels(input)
  // The tab for the rest comes last. Counts are taken after the image filter, so a vendor can lose
  // its tab when the filter is turned on.
  return [...MAIN_VENDORS, [OTHER_VENDORS, 'Other'] as const]
    .map(([id, name]) => ({ id, name, count: models.filter(isOf(id)).length }))
    .filter(({ count }) => count > 0)
}

function usableModels({ models, visionOnly }: Pick<PickerInput, 'models' | 'visionOnly'>) {
  return visionOnly ? models.filter(({ vision }) => vision) : models
}

/**
 * A vendor that is not a main one belongs to the rest, so each model falls under exactly one tab.
 */
function isOf(railVendor: string) {
  return ({ vendor }: AiModelSchema) =>
    railVendor === OTHER_VENDORS ? !MAIN_VENDORS.has(vendor) : vendor === railVendor
}

function rows(models: readonly AiModelSchema[]): PickerItem[] {
  return models.map((model) => ({ kind: 'model', key: `model:${model.id}`, model }))
}

/**
 * Sorts before it cuts, so a search with 250 matches keeps the 100 newest.
 */
function foundItems(input: PickerInput, models: readonly AiModelSchema[]): PickerItem[] {
  const found = searchModels(models, input.query)
    .sort((a, b) => b.created - a.created)
    .slice(0, MAX_FOUND)
  const id = input.query.trim()
  // Looks in the unfiltered models. A listed model that the image filter hides is still known, and
  // must not come back as a typed id.
  const isKnown = input.models.some((model) => isNamed(model, id))
  // OpenRouter takes only what looks like a model id; an agent or a local server may know any
  // name, so there each text gets a row.
  const isUsable = input.provider !== 'openrouter' || looksLikeModelId(id)
  const items = rows(found)
  return isKnown || !isUsable ? items : [...items, { kind: 'typed', key: `typed:${id}`, id }]
}

/**
 * Current models first, then the fold, then the models for which the installed agent is too old.
 * Those come from a list of their own and cannot be chosen.
 */
function agentItems(input: PickerInput, models: readonly AiModelSchema[]): PickerItem[] {
  const current = models.filter(({ isLegacy }) => !isLegacy)
  const legacy = models.filter(({ isLegacy }) => isLegacy)
  const updates = (input.updateRequired ?? []).map(({ slug, name, minVersion }): PickerItem => ({
    kind: 'update',
    key: `update:${slug}`,
    name,
    needs: minVersion,
  }))
  return [
    ...rows(current),
    ...legacyItems(input, legacy, AGENT_GROUP, 'Older models'),
    ...section('update', 'Needs a newer version', updates),
  ]
}

/** Lists the favourites, the models used last and the newest ones, each model once. */
function startItems(input: PickerInput, models: readonly AiModelSchema[]): PickerItem[] {
  const { favorites, recents, currentId } = input
  // Shared by the three calls of firstListing below. Their order decides where a model lands if it
  // belongs to several sections.
  const listed = new Set<string>()
  const byId = new Map(models.map((model) => [model.id, model]))

  // Claims the ids that no earlier call has taken and returns their models in the given order. It
  // changes listed, so calling it twice with the same ids gives nothing the second time.
  function firstListing(ids: readonly string[]): AiModelSchema[] {
    return ids.flatMap((id) => {
      const model = byId.get(id) ?? stubModel(id)
      if (id === '' || listed.has(id) || (input.visionOnly && !model.vision)) return []
      listed.add(id)
      return [model]
    })
  }

  const favourite = firstListing(favorites)
  // Puts the current model first if it is not among the recent ones; otherwise they keep their
  // order.
  const recent = firstListing(recents.includes(currentId) ? recents : [currentId, ...recents])
  // Models listed above are dropped afterwards, so more are taken to make up for them. With 4
  // listed, 10 are taken, and at least 6 remain if there were 10.
  const newest = newestModels(models, input.now)
    .slice(0, NEWEST + listed.size)
    .map(({ id }) => id)
  return [
    ...section('favourites', 'Favourites', rows(favourite)),
    ...section('recent', 'Recent', rows(recent)),
    ...section('newest', 'Newest', rows(firstListing(newest))),
  ]
}

/** Returns the newest models of the main vendors, of which none may fill the list alone. */
function newestModels(models: readonly AiModelSchema[], now: number): AiModelSchema[] {
  // Each vendor gives its first two recent models at most, and only then are they sorted by date
  // across vendors.
  return [...MAIN_VENDORS.keys()]
    .flatMap((id) => groupForVendor(models.filter(isOf(id)), now).latest.slice(0, NEWEST_OF_VENDOR))
    .sort((a, b) => b.created - a.created)
}

function vendorItems(input: PickerInput, models: readonly AiModelSchema[]): PickerItem[] {
  const { latest, legacy } = groupForVendor(models.filter(isOf(input.tab)), input.now)
  // The tab also names the fold, so each vendor's fold opens on its own.
  return [...rows(latest), ...legacyItems(input, legacy, input.tab, 'Legacy models')]
}

/**
 * Drops the heading along with an empty section.
 */
function section(key: string, label: string, items: readonly PickerItem[]): PickerItem[] {
  return items.length > 0 ? [{ kind: 'header', key: `header:${key}`, label }, ...items] : []
}

function legacyItems(
  { openGroups }: PickerInput,
  legacy: readonly AiModelSchema[],
  group: string,
  label: string,
): PickerItem[] {
  if (legacy.length === 0) return []
  const isOpen = openGroups.has(group)
  const toggle: LegacyToggle = {
    kind: 'legacy',
    key: `legacy:${group}`,
    group,
    label,
    count: legacy.length,
    isOpen,
  }
  // The toggle stays above its rows with the same key, so it can keep the highlight when the fold
  // opens or closes.
  return isOpen ? [toggle, ...rows(legacy)] : [toggle]
}
