/*
 * Checks diffStatements through a short notation: changed words stand in brackets, the two sides
 * around ">", and folded lines as a count.
 */
import { expect, test } from 'vitest'
import { diffStatements, type Segment } from './diff-statements'

const marked = (segments: readonly Segment[] = []) =>
  segments.map(({ text, changed }) => (changed ? `[${text}]` : text)).join('')
const shown = (before: string, after: string) =>
  diffStatements(before, after).map((row) => {
    if (row.kind === 'folded') return `${row.count} more`
    return row.kind === 'same' ? row.text : `${marked(row.left)} > ${marked(row.right)}`
  })

test('changed words are marked, and lines far from them folded', () => {
  const before = 'a\nb\nc\nd\ne\nWHERE shiped_at IS NULL\nORDER BY 1'
  const after = before.replace('shiped', 'shipped').replaceAll('\n', '\r\n')
  const change = 'WHERE [shiped_at] IS NULL > WHERE [shipped_at] IS NULL'
  expect(shown(before, after)).toEqual(['2 more', 'c', 'd', 'e', change, 'ORDER BY 1'])
})

test('a line that was added or dropped stands alone', () => {
  expect(shown('a\nb\nc', 'a\nx')).toEqual(['a', '[b] > [x]', '[c] > '])
  expect(shown('a', 'a\nb')).toEqual(['a', ' > [b]'])
})

test('a huge line with another one is not compared word by word', () => {
  // Each side is 400,000 characters. Two pairs of brackets and " > " add 7, so the expected length
  // shows that each line came back whole, as one changed segment.
  const [row] = shown('a,'.repeat(200_000), 'b;'.repeat(200_000))
  expect(row).toHaveLength(800_007)
})
