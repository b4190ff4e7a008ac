/*
 * Checks the picker's rows and vendor tabs against a small fixed catalogue. A helper fills in
 * default input, builds the rows and shortens each to a string, so a test states just what it
 * changes and compares plain lists. The clock is fixed, which keeps the ages of the models, and so
 * their grouping, the same on each run.
 */
import { expect, test } from 'vitest'
import type { AiModelSchema } from '../../../shared/ai/model-list'
import { buildPickerItems, railVendors, START_TAB, type PickerInput } from './picker-items'
import { stubModel } from './stub-model'

const DAY_S = 86_400
/**
 * Day 2,000 in milliseconds, while a model's created is in seconds. A model of age 4 is thus
 * created on day 1,996.
 */
const NOW = 2_000 * DAY_S * 1_000

function model(id: string, ageDays: number, more: Partial<AiModelSchema> = {}): AiModelSchema {
  return { ...stubModel(id), created: 2_000 * DAY_S - ageDays * DAY_S, ...more }
}

/**
 * Out of order on purpose, so that a correct order in a result comes from the sorting. Only Sonnet
 * 4 without ":free" is given vision.
 */
const models = [
  model('anthropic/sonnet-1', 366, { name: 'Sonnet 1' }),
  model('anthropic/sonnet-4', 4, { name: 'Sonnet 4', vision: true }),
  model('anthropic/sonnet-3', 30, { name: 'Sonnet 3' }),
  model('anthropic/sonnet-2', 40, { name: 'Sonnet 2 (preview)' }),
  model('anthropic/sonnet-4:free', 4, { name: 'Sonnet 4', free: true }),
  model('openai/mini', 9, { name: 'Mini', aliases: ['small'] }),
  model('tiny/one', 1, { name: 'One' }),
]

/** The list in short: ids, headings, and "> …" for a fold. */
function list(input: Partial<PickerInput>): string[] {
  const items = buildPickerItems({
    provider: 'openrouter',
    models,
    query: '',
    tab: START_TAB,
    openGroups: new Set(),
    visionOnly: false,
    favorites: [],
    recents: [],
    currentId: '',
    now: NOW,
    ...input,
  })
  // Runs for each list that a test builds, so a repeated key fails any of them.
  expect(new Set(items.map(({ key }) => key)).size).toBe(items.length)
  return items.map((item) => {
    switch (item.kind) {
      case 'model':
        return item.model.id
      case 'typed':
        return `use ${item.id}`
      case 'header':
        return `# ${item.label}`
      case 'legacy':
        return `> ${item.count}`
      case 'update':
        return `needs ${item.needs}`
    }
  })
}

/**
 * The names follow the order of models above; a model put in between shifts them all.
 */
const [oldest, s4, s3, s2, free, mini, one] = models.map(({ id }) => id) as string[]

test('a vendor shows two of each family, and folds away the others', () => {
  const tab = 'anthropic'
  // Sonnet 4, its free twin and Sonnet 3 stay in sight; Sonnet 2 and Sonnet 1 make up the fold of
  // 2. Opening it adds rows below the toggle, and the count stays.
  expect(list({ tab })).toEqual([s4, free, s3, '> 2'])
  expect(list({ tab, openGroups: new Set([tab]) })).toEqual([s4, free, s3, '> 2', s2, oldest])
  expect(list({ tab: 'other' })).toEqual([one])
})

test('it starts with what was chosen before and what is new, each once', () => {
  const chosen = { favorites: [mini!, 'gone/model'], recents: [s3!, mini!], currentId: 'lost/one' }
  // Mini is both a favourite and recent, and is kept under the first heading only. The current
  // model is not among the recent ones, so it leads them. Sonnet 3 would be the third of its
  // vendor, so it could not be under Newest in any case.
  expect(list(chosen)).toEqual([
    ...['# Favourites', mini, 'gone/model', '# Recent', 'lost/one', s3],
    ...['# Newest', s4, free],
  ])
  // Models that are not listed are not known to read images, so they go too, and with them both
  // headings.
  expect(list({ ...chosen, visionOnly: true })).toEqual(['# Newest', s4])
})

// Words match in any order and case, across vendor and name. The same unknown word gives no row
// for OpenRouter, where an id needs a certain form, but can be used with a local server.
test.each<[string, Partial<PickerInput>, unknown[]]>([
  ['sonnet ANTHROPIC 4', {}, [s4, free]],
  ['small', {}, [mini]],
  ['nothing', {}, []],
  ['maker/new', {}, ['use maker/new']],
  ['OpenAI/Mini', {}, [mini]], // it is listed, so its id needs no row of its own
  ['nothing', { provider: 'local' }, ['use nothing']],
  ['SMALL', { provider: 'codex' }, [mini]],
])('"%s" finds %o', (query, input, found) => {
  expect(list({ query, ...input })).toEqual(found)
})

test('a coding agent also names the models that it is too old for', () => {
  const updateRequired = [{ slug: 'next', name: 'Next', minVersion: '3.1' }]
  const own = [model('a', 1), model('b', 1, { isLegacy: true })]
  const shown = list({ provider: 'claude-code', models: own, updateRequired })
  // The fold for legacy models comes before the models that need an update.
  expect(shown).toEqual(['a', '> 1', '# Needs a newer version', 'needs 3.1'])
})

test('only vendors with models have a tab', () => {
  const counts = (visionOnly: boolean) =>
    railVendors({ models, visionOnly }).map(({ name, count }) => `${name} ${count}`)
  expect(counts(false)).toEqual(['Anthropic 5', 'OpenAI 1', 'Other 1'])
  // Only one model reads images, so the other vendors fall to 0 and lose their tabs.
  expect(counts(true)).toEqual(['Anthropic 1'])
})
