/*
 * Checks how the list of snippets is changed and how prefixes are compared. Both tests share one
 * snippet that is made as the file loads, with a fixed time and id, so a fault in adding shows up
 * in each of them.
 */
import { expect, test } from 'vitest'
import { offeredSnippets, prefixTaken, upsertSnippet } from './snippet-list'

const draft = { name: ' Mine ', prefix: ' SEL ', description: '', body: ' SELECT 1' }
const [mine] = upsertSnippet([], draft, 5, () => 'a')

test('a new snippet goes first, a changed one keeps its place and its age', () => {
  expect(mine).toEqual({
    id: 'a',
    name: 'Mine',
    prefix: 'SEL',
    description: '',
    body: ' SELECT 1',
    createdAt: 5,
    updatedAt: 5,
  })
  const list = upsertSnippet([mine!], { ...draft, name: 'Newer' }, 6, () => 'b')
  // The id `a` is at index 1 by now, so that entry is replaced in place and the function that
  // would give `c` is not called.
  const changed = upsertSnippet(list, { ...draft, id: 'a', name: 'Changed' }, 7, () => 'c')
  expect(changed.map(({ id, name }) => `${id} ${name}`)).toEqual(['b Newer', 'a Changed'])
  expect(changed[1]).toMatchObject({ createdAt: 5, updatedAt: 7 })
})

test('prefixes are compared without their capitals', () => {
  expect(prefixTaken([mine!], 'sel ')).toBe(true)
  // With its own id left out, a snippet does not clash with itself, as when it is edited and keeps
  // its prefix.
  expect(prefixTaken([mine!], 'sel', 'a')).toBe(false)
  const offered = offeredSnippets([mine!]).filter(({ prefix }) => /^sel$/i.test(prefix))
  expect(offered).toEqual([mine])
})
