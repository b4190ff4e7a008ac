/*
 * Checks how jsonMembers splits an object, and which texts it refuses.
 */
import { expect, test } from 'vitest'
import { jsonMembers } from './json-members'

test('the members of a JSON text stay as they are written', () => {
  // The brace within the string must not change the depth, and the second n replaces the first.
  const json = String.raw`{ "a\u0062" : [1.0, {"x": "},\"{"}] , "n":12345678901234567890,"n":1e3 }`
  expect([...jsonMembers(json)]).toEqual([
    ['ab', String.raw`[1.0,{"x":"},\"{"}]`],
    ['n', '1e3'],
  ])
  expect(jsonMembers('{}').size).toBe(0)
  expect(() => jsonMembers('{')).toThrow(SyntaxError)
  expect(() => jsonMembers('[]')).toThrow('must be a JSON object')
})
