/*
 * Reads single paths from documents, then flattens a whole one.
 */
import { expect, test } from 'vitest'
import { flattenSource, getPath } from './source-values'

// A key written with dots wins over nested objects, and list items without the field are left out.
test.each([
  [{ 'a.b': 1, a: { b: 2 } }, 'a.b', 1],
  [{ a: { 'b.c': { d: 3 } } }, 'a.b.c.d', 3],
  [{ tags: [{ n: 1 }, { m: 2 }, { n: 3 }] }, 'tags.n', [1, 3]],
  [{ tags: [{ m: 1 }] }, 'tags.n', undefined],
  [JSON.parse('{"__proto__":{"x":7}}'), '__proto__.x', 7],
  [{}, 'constructor', undefined],
])('in %j, %s is %j', (source, path, value) => {
  expect(getPath(source, path)).toEqual(value)
})

test('a document has a value for each dotted key, whatever the keys are called', () => {
  // JSON.parse makes "__proto__" an ordinary key of the object; in an object literal it would set
  // the prototype instead.
  const source = JSON.parse('{"a":{"b":1,"at":{"lat":1,"lon":2}},"__proto__":{"1":[]},"e":{}}')
  expect([...flattenSource(source)]).toEqual([
    ['a.b', 1],
    ['a.at', { lat: 1, lon: 2 }],
    ['__proto__.1', []],
    ['e', {}],
  ])
})
