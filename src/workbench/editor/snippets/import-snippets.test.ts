import { expect, test } from 'vitest'
import { importSnippets } from './import-snippets'
import { exportSnippetsJson } from './snippets-file'

const snippet = (prefix: string, body: string) => ({ name: body, prefix, description: '', body })

test('prefixes stay unique and short enough, and what is known comes in once', () => {
  const long = 'x'.repeat(40)
  const file = exportSnippetsJson([
    snippet('SEL', 'a'),
    snippet('sel', 'b'),
    snippet('sel', 'b'),
    snippet(long, 'c'),
    snippet(long, 'd'),
    snippet('no-word', 'e'),
  ])
  const first = importSnippets(file, [], 5)
  expect(first.snippets.map(({ prefix }) => prefix)).toEqual([
    `${'x'.repeat(39)}2`,
    long,
    'sel2',
    'SEL',
  ])
  expect(first.status).toBe(
    'Imported 4 · 1 already present · 1 skipped (e: Prefix can only use letters, digits and _)',
  )

  const again = importSnippets(exportSnippetsJson(first.snippets), first.snippets, 6)
  expect(again).toEqual({
    snippets: first.snippets,
    taken: 0,
    status: 'Imported 0 · 4 already present',
  })
})
