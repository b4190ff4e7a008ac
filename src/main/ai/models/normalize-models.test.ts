/*
 * Feeds raw provider entries through normalizeOpenRouterModels at a fixed time and compares the
 * models that come out. One full entry is matched exactly, a table covers names, prices and expiry
 * one at a time, and the last test covers which entries are dropped.
 */
import { expect, test } from 'vitest'
import { normalizeOpenRouterModels } from './normalize-models'

/**
 * A fixed time in whole seconds, so that the expiry cases give the same result on any day.
 */
const NOW = Date.parse('2026-01-01T00:00:00Z')
const normalize = (...data: unknown[]) => normalizeOpenRouterModels({ data }, NOW)

test('an entry becomes what the picker shows', () => {
  const entry = {
    id: 'anthropic/sonnet',
    name: 'Claude: Sonnet',
    created: 5,
    context_length: 200_000,
    architecture: { input_modalities: ['text', 'image'], output_modalities: ['text'] },
    pricing: { prompt: '0.000003', completion: 0.000015 },
    supported_parameters: ['tools'],
    expiration_date: '2026-02-01',
    unknown: {},
  }
  // An exact match, so the unknown key must not leak through. Prices are per million tokens:
  // 0.000003 × 1,000,000 = 3, whether sent as text or as a number.
  expect(normalize(entry)).toEqual([
    {
      id: 'anthropic/sonnet',
      name: 'Sonnet',
      vendor: 'anthropic',
      vendorName: 'Anthropic',
      created: 5,
      contextLength: 200_000,
      promptPrice: 3,
      completionPrice: 15,
      tools: true,
      vision: true,
      free: false,
      expires: Date.parse('2026-02-01') / 1_000,
    },
  ])
})

// Each row lists just the fields it is about. In the first, the name splits at ": " into the
// vendor "Tiny Labs" and "One (Free)", which then loses its suffix. A negative price or one that
// is not a number becomes null, which does not count as free.
test.each([
  [
    { id: '~tiny/one', name: 'Tiny Labs: One (Free)' },
    { name: 'One', vendorName: 'Tiny Labs' },
  ],
  [{ id: 'meta/llama' }, { name: 'llama', vendor: 'meta-llama', vendorName: 'Meta' }],
  [
    { id: 'plain', name: ' ' },
    { name: 'plain', vendor: '', vendorName: 'Other' },
  ],
  [
    { id: 'a/b:free', pricing: { prompt: '1' } },
    { free: true, promptPrice: 1_000_000 },
  ],
  [{ id: 'a/b', pricing: { prompt: '0', completion: 0 } }, { free: true }],
  [
    { id: 'a/b', pricing: { prompt: '-1', completion: 'ask' } },
    { promptPrice: null, free: false },
  ],
  [{ id: 'a/b', expiration_date: NOW + 1_500 }, { expires: NOW / 1_000 + 1 }], // milliseconds
])('%o', (entry, shown) => {
  expect(normalize(entry)).toMatchObject([shown])
})

test('what cannot chat is left out, and does not take the name of what can', () => {
  // Expires exactly at NOW, which already counts as expired.
  const gone = { id: 'a/b', expiration_date: NOW / 1_000 }
  const draws = { id: 'a/b', architecture: { output_modalities: ['image'] } }
  const chats = { id: 'a/b', name: 'Chats' }
  // The first two share the id of the usable entry but are skipped before the id is taken, so
  // "Chats" gets it. The last entry comes too late and is ignored as a duplicate.
  const entries = [gone, draws, { id: '' }, 'text', { id: 'a/b:batch' }, chats, { id: 'a/b' }]
  expect(normalize(...entries)).toMatchObject([{ name: 'Chats' }])
})
