import { expect, test } from 'vitest'
import { formatBytes } from '../base/format-bytes'
import { capitalise, fmtCount, healthTone, totalLabel } from './display-texts'
import { entryLabel } from './entry-label'
import { osCompletions } from './os-completions'
import { timeoutLabel } from './timeout-choices'

test.each([
  [
    formatBytes,
    [
      [1023, '1023 B'],
      [1024, '1.0 KB'],
      [1024 ** 2, '1.0 MB'],
      [1024 ** 3, '1.00 GB'],
      [NaN, '—'],
    ],
  ],
  [
    fmtCount,
    [
      [999, '999'],
      [1e3, '1.0k'],
      [9_999, '10.0k'],
      [1e4, '10k'],
      [999_999, '1000k'],
      [1e6, '1.0M'],
      [2.5e9, '2.5B'],
    ],
  ],
  [
    timeoutLabel,
    [
      [30_000, '30 s'],
      [45_000, '45 s'],
      [90_000, '1.5 min'],
    ],
  ],
] as const)('%o', (write, cases) => {
  for (const [number, text] of cases) expect(write(number)).toBe(text)
})

test('says what a cluster is and how much it found', () => {
  expect(['opensearch', 'elasticsearch', ''].map(capitalise)).toEqual([
    'OpenSearch',
    'Elasticsearch',
    '',
  ])
  expect(['RED', 'yellow', 'green', ''].map(healthTone)).toEqual([
    'danger',
    'warn',
    'neutral',
    'neutral',
  ])
  expect(totalLabel({ total: 10_000, totalRelation: 'gte' })).toBe('≥ 10,000')
})

test.each([
  [{ kind: 'console', text: '{}', method: 'POST', path: '/_bulk' }, 'POST /_bulk'],
  [{ kind: 'sql', text: ' SELECT\n  1 ' }, 'SELECT 1'],
  [{ kind: 'query', text: ' ' }, '(empty)'],
  [{ kind: 'dsl', text: 'x'.repeat(100) }, `${'x'.repeat(70)}…`],
] as const)('the label of %j', (entry, label) => {
  expect(entryLabel(entry)).toBe(label)
})

test('offers fields before keywords, and each word once', () => {
  const words = osCompletions('json', ['user.id', 'size', 'size'])
  expect(words.slice(0, 3)).toEqual([
    { label: 'user.id', isField: true },
    { label: 'size', isField: true },
    { label: 'query', isField: false },
  ])
  expect(words.filter(({ label }) => label === 'size')).toHaveLength(1)
})
