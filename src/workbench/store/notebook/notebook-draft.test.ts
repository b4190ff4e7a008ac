/*
 * Exercises the notebook drafts against a stubbed page storage and a scripted bridge, the two
 * places a draft is written to, either of which a test can make fail. `saveDraft` reaches the
 * storage at once but the bridge only after a delay, so the tests await `flushDrafts` before they
 * look at the copies or at the unkept ids. Storage and bridge are new for each test, while the
 * module's own maps and the set of unkept ids are not.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { TabCopy } from '../../../shared/recovery/tab-copy'
import { scriptBridge, stubStorage } from '../../../../tests/support/scripted-bridge'
import { bringBackLostStrips, readStrip } from '../tabs/stored-strips'
import {
  bringBackLostDrafts,
  flushDrafts,
  LEGACY_DRAFT_KEY,
  loadDraft,
  parseCells,
  saveDraft,
  useUnkeptDrafts,
} from './notebook-draft'

let storage: ReturnType<typeof stubStorage>
let bridge: ReturnType<typeof scriptBridge>
beforeEach(() => {
  storage = stubStorage()
  bridge = scriptBridge({ 'recovery.keepTabs': () => true })
})
afterEach(() => vi.unstubAllGlobals())

const copies = () =>
  bridge.calls.map(({ args }) => args[0] as TabCopy).map((copy) => [copy.connectionId, copy.strip])

const cell = { id: 'a', kind: 'sql', content: 'select 1' } as const

// The last row shows the repair of a cell: content 5 is no string and becomes '', and `extra` is
// dropped. A bad id or kind loses the cell.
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
  // The write of the new key throws here, which skips the removal of the legacy key after it.
  storage.full = true
  expect(loadDraft('a')).toEqual([cell])
  expect(storage.items.has(LEGACY_DRAFT_KEY)).toBe(true)
  storage.full = false
  expect(loadDraft('a')).toEqual([cell])
  expect([...storage.items.keys()]).toEqual(['ketrel.notebook.draft:a'])
  // "b" gets nothing, because the legacy key went when "a" took its cells over.
  expect([loadDraft('a'), loadDraft('b')]).toEqual([[cell], []])
})

test('an emptied notebook leaves nothing behind, and one that is not on disk is told', async () => {
  const unkept = () => [...useUnkeptDrafts.getState().ids]
  saveDraft(null, [cell])
  expect(loadDraft(null)).toEqual([cell])
  await flushDrafts()
  expect(copies()).toEqual([['notebook:default', JSON.stringify([cell])]])
  // No cells are saved as null, which removes the key instead of storing "[]".
  saveDraft(null, [])
  await flushDrafts()
  expect([storage.items.has('ketrel.notebook.draft:default'), unkept()]).toEqual([false, []])

  bridge.answers['recovery.keepTabs'] = () => false // the disk is full
  saveDraft('a', [cell])
  await flushDrafts()
  expect(unkept()).toEqual(['a'])
  bridge.answers['recovery.keepTabs'] = () => true
  saveDraft('a', [{ ...cell, content: 'select 2' }])
  await flushDrafts()
  expect(unkept()).toEqual([])
})

test('what the page lost in a crash comes back from the copy, and tabs stay tabs', async () => {
  const strip = JSON.stringify([cell])
  bridge.answers['recovery.keptTabs'] = () => [
    { connectionId: 'a', savedAt: 2, strip: 'tabs' },
    { connectionId: 'notebook:a', savedAt: 2, strip },
  ]
  // The page's own time, 1, is older than the copy's 2. Both restores read the same list, and the
  // prefix `notebook:` tells drafts from strips.
  storage.items.set('ketrel.notebook.savedAt:a', '1')
  await Promise.all([bringBackLostDrafts(), bringBackLostStrips()])
  expect([loadDraft('a'), readStrip('a')]).toEqual([[cell], 'tabs'])
})
