/*
 * Hands made-up journals to ingestJournal and checks what survives, how the losses are counted,
 * and what the notes tell. The cases cover unusable entries, too many tabs, too many characters,
 * and input that is no journal at all.
 */
import { expect, test } from 'vitest'
import type { RecoveredEdit } from '../../shared/recovery/recovery-journal'
import { ingestJournal } from './ingest-journal'

const tab = (sql: string) => ({ kind: 'sql', title: `${sql.length}`, sql })
const edit = (tabIndex: number, newValue = 'b'): RecoveredEdit => ({
  tabIndex,
  kind: 'update',
  schema: 'public',
  table: 't',
  pkValues: { id: '1' },
  column: 'name',
  oldValue: 'a',
  newValue,
})
const journal = (tabs: unknown[], edits: unknown[], activeIndex = 0) => ({
  v: 1,
  savedAt: 1,
  connectionId: 'a',
  txnActive: false,
  unknownField: 1,
  strip: { v: 1, activeIndex, tabs },
  edits,
})

test('what cannot be kept is left out and counted; the rest stays together', () => {
  // The SQL alone fills the limit for a tab, so the JSON around it takes the tab over.
  const huge = tab('x'.repeat(4 * 1_024 * 1_024))
  const kept = ingestJournal(
    journal(
      [tab('a'), huge, [], tab('bc')],
      [edit(3), edit(1), { ...edit(0), kind: 'merge' }, { ...edit(0), pkValues: { id: 1 } }],
      3,
    ),
  )
  // Tabs 1 and 2 fall out, so old index 3 becomes 1, both for the active tab and for the first
  // edit. The edit of lost tab 1 is kept with an index that matches no tab. The two that fail the
  // schema are counted.
  expect(kept?.journal).toMatchObject({
    omitted: { tabs: [huge.title, 'untitled'], edits: 2 },
    strip: { activeIndex: 1, tabs: [tab('a'), tab('bc')] },
    edits: [edit(1), edit(Number.MAX_SAFE_INTEGER)],
  })
  expect(kept?.journal).not.toHaveProperty('unknownField')
  expect(JSON.parse(kept!.text)).toEqual(kept?.journal)
  expect(kept?.notes).toEqual([
    'tab 1 too large or unusable',
    'tab 2 too large or unusable',
    'left out 2 edits and 2 tabs in total',
  ])
})

test('the largest edits go first when all is too much, and tabs never', () => {
  const edits = [edit(0, 'x'.repeat(500)), edit(0), edit(0, 'x'.repeat(900))]
  const tabs = Array.from({ length: 501 }, () => tab('select 1'))
  const whole = ingestJournal(journal(tabs, []))!
  // A plain edit takes 128 characters, the long ones 627 and 1,027: with two commas 1,784, which
  // is 1,384 too many. Dropping the largest leaves 357 to save, so the second goes too.
  const kept = ingestJournal(journal(tabs, edits), whole.text.length + 400)!
  expect(kept.journal.edits).toEqual([edit(0)])
  expect(kept.journal.strip.tabs).toHaveLength(500)
  expect(kept.notes).toContain('1 tabs over the limit')
  expect(kept.notes).toContain('2 edits to fit the size limit')
  // Even an impossible limit costs only the edits.
  expect(ingestJournal(journal(tabs, edits), 10)?.journal.strip.tabs).toHaveLength(500)
})

test.each([null, 'text', { ...journal([], []), v: '1' }, { ...journal([], []), v: 2 }])(
  '%o is no journal',
  (received) => void expect(ingestJournal(received)).toBeUndefined(),
)
