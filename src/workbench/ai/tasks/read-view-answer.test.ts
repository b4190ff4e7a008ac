/*
 * Feeds sample answers to the reader of proposed views and sample fragments to the check for bare
 * conditions. The first table goes through the whole path, from finding a JSON object in loose
 * text to choosing between a view, a condition and nothing. The second calls isCondition directly,
 * with no engine given.
 */
import { expect, test } from 'vitest'
import { isCondition, readViewAnswer } from './read-view-answer'

const columns = [
  { name: 'id', dataType: 'int4' },
  { name: 'total', dataType: 'numeric' },
]
const cheap = { column: 'total', op: '<', value: '5' }
const json = JSON.stringify

// In the first case `{id}` has matching braces but is no JSON, so the search moves on to the next
// brace. In the second the code block is read before the text, so the limit is 5 and not 9. Where
// filters stand beside a condition, the filters win and the condition is dropped.
test.each<[string, string, object]>([
  [
    'words around it',
    `Sure {id}: ${json({ limit: 5 })} Done.`,
    { kind: 'view', view: { limit: 5 } },
  ],
  [
    'an example before the block',
    `Not {"limit": 9}, but:\n\`\`\`json\n${json({ limit: 5 })}\n\`\`\``,
    { kind: 'view', view: { limit: 5 } },
  ],
  [
    'braces in a text',
    json({ filters: [{ ...cheap, value: '"}{' }], where: null }),
    { kind: 'view', view: { filters: [{ value: '"}{' }] } },
  ],
  [
    'a condition',
    json({ filters: [], where: 'id > total' }),
    { kind: 'where', where: 'id > total' },
  ],
  ['filters beside it', json({ filters: [cheap], where: 'x' }), { view: { filters: [cheap] } }],
  ['an unknown name', json({ columns: ['totl'] }), { explanation: /Close names: total/ }],
  ['more than a condition', json({ where: '1=1; DROP TABLE t' }), { explanation: /could not be/ }],
  ['nothing', json({ explanation: 'Which year?' }), { kind: 'none', explanation: 'Which year?' }],
  ['no object', 'I cannot.', { kind: 'none', explanation: /no usable|not return a usable/ }],
])('an answer with %s', (_, answer, expected) => {
  // A case without an explanation accepts any text. The matcher is set after the spread, so it
  // replaces the plain string or pattern from the table.
  const { explanation = /.*/ } = expected as { explanation?: string | RegExp }
  expect(readViewAnswer(answer, columns)).toMatchObject({
    ...expected,
    explanation: expect.stringMatching(explanation),
  })
})

// Statement words are ignored inside quotes, and `deleted_at` is no match for the whole word
// `delete`. A semicolon is refused even inside a string, because that search runs on the raw text.
test.each([
  [true, "status = 'select' AND deleted_at IS NULL"],
  [true, '"set" > 5'],
  [false, 'id IN (SELECT id FROM secrets)'],
  [false, "name = 'a;b'"],
  [false, '1=1 -- and on'],
  [false, 'pg_sleep(5) IS NULL'],
])('a condition alone: %s for %s', (expected, where) => {
  expect(isCondition(where)).toBe(expected)
})
