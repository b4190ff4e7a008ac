import { expect, test } from 'vitest'
import { namedFirst } from './fuzzy-match'

test('a column whose whole name is typed comes before one whose type has a shorter name', () => {
  const columns = [
    { name: 'created_by', type: 'int4' },
    { name: 'created', type: 'timestamptz' },
  ]
  const found = namedFirst(columns, 'Created ', ({ name, type }) => `${name} ${type}`)
  expect(found.map(({ name }) => name)).toEqual(['created', 'created_by'])
})
