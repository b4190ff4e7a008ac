import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { stubStorage } from '../../../../tests/support/scripted-bridge'
import { draftKey, LEGACY_DRAFT_KEY, loadDraft, parseCells, saveDraft } from './notebook-draft'

let storage: ReturnType<typeof stubStorage>
beforeEach(() => {
  storage = stubStorage()
})
afterEach(() => vi.unstubAllGlobals())

const cell = { id: 'a', kind: 'sql', content: 'select 1' } as const

test.each([
  ['{"a":1}', []],
  ['[1,null]', []],
  ['not json', []],
  ['[{"id":"a","kind":"code"},{"id":1,"kind":"md"}]', []],
  ['[{"content":5,"kind":"md","id":"a","extra":1}]', [{ id: 'a', kind: 'md', content: '' }]],
])('%s', (text, cells) => {
  expect(parseCells(text)).toEqual(cells)
})

test('the notebook of earlier versions moves once, and never before its copy is written', () => {
  storage.items.set(LEGACY_DRAFT_KEY, JSON.stringify([cell]))
  storage.full = true
  expect(loadDraft('a')).toEqual([cell])
  expect(storage.items.has(LEGACY_DRAFT_KEY)).toBe(true)
  storage.full = false
  expect(loadDraft('a')).toEqual([cell])
  expect([...storage.items.keys()]).toEqual([draftKey('a')])
  expect([loadDraft('a'), loadDraft('b')]).toEqual([[cell], []])
})

test('an emptied notebook leaves nothing behind, and a full storage is told', () => {
  expect([saveDraft(null, [cell]), loadDraft(null)]).toEqual([true, [cell]])
  saveDraft(null, [])
  expect(storage.items.size).toBe(0)
  storage.full = true
  expect(saveDraft('a', [cell])).toBe(false)
})
