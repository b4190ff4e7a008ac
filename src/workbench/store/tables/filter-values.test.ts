import { expect, test } from 'vitest'
import { betweenBounds, filterSuggestions, splitFilterList } from './filter-values'

test.each([
  ['a, b ,c', ['a', 'b', 'c'], undefined],
  [`a, 'b, c', ''`, ['a', 'b, c', ''], undefined],
  [`'it''s' , "say ""hi"""`, [`it's`, 'say "hi"'], [`it's`, 'say "hi"']],
  [`it's, 'x' y`, [`it's`, `'x' y`], [`it's`, `'x' y`]],
  ['1 and 5', ['1 and 5'], ['1', '5']],
  ['2024-01-01, 2024-12-31', ['2024-01-01', '2024-12-31'], ['2024-01-01', '2024-12-31']],
  ['1 AND 5 and 9', ['1 AND 5 and 9'], undefined],
  ['a,,b,', ['a', 'b'], ['a', 'b']],
  [' , ', [], undefined],
])('%s is a list and perhaps a range', (text, items, bounds) => {
  expect(splitFilterList(text)).toEqual(items)
  expect(betweenBounds(text)).toEqual(bounds)
})

test('suggestions begin with the typed text, then hold it', () => {
  const names = ['Anna', 'Joanna', 'Annabel', 'Bob']
  expect(filterSuggestions(names, ' an')).toEqual(['Anna', 'Annabel', 'Joanna'])
  expect(filterSuggestions(names, '', 2)).toEqual(['Anna', 'Joanna'])
})
