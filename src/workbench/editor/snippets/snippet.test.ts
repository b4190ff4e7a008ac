/*
 * Checks the snippet notation in both directions: from a body to its preview and its tab stops,
 * and from selected SQL to a body whose preview is that SQL again. It also guards the time that
 * the patterns take on long bodies with unclosed places.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../../../../tests/support/processor-time'
import { previewBody, snippetOfSelection, snippetTabStops, suggestPrefix } from './snippet'

// In the last row no brace closes, so `${1:` and `${3:` stay as written and just `$2` is taken
// out, which leaves two spaces.
test.each([
  ['SELECT ${2:*}\nFROM ${1:table}$0', 'SELECT *\nFROM table', '1:table 2:* 0'],
  ['ORDER BY ${1|asc,desc|} LIMIT $2', 'ORDER BY asc LIMIT ', '1:asc 2'],
  [
    String.raw`SELECT '\$1', $1, ${'$'}{1:id}, '\\' \}`,
    String.raw`SELECT '$1', , id, '\' }`,
    '1:id',
  ],
  ['a ${1:b $2 ${3:c', 'a ${1:b  ${3:c', '2'],
])('%s as plain text', (body, preview, stops) => {
  expect(previewBody(body)).toBe(preview)
  expect(snippetTabStops(body).join(' ')).toBe(stops)
})

// In the second body each brace is escaped, so the preview finds no end there either.
test.each(['${1:', '${1:\\}'])('many unclosed places %j take no time', (place) => {
  const body = place.repeat(200_000)
  const spent = processorTime()
  expect(previewBody(body).length).toBeGreaterThan(body.length / 2)
  snippetTabStops(body)
  expect(spent()).toBeLessThan(5_000) // some minutes, if each were searched to the end
})

test('a selection becomes a snippet that gives back the same text', () => {
  const selection = String.raw`SELECT '${'$'}1 \ {a}' AS a, b FROM t` + '\n'
  const snippet = snippetOfSelection(selection)
  // The lone backslash counts as one of the four words that make up the name.
  expect(snippet?.name).toBe(String.raw`SELECT '$1 \ {a}'`)
  expect(previewBody(snippet?.body ?? '')).toBe(selection.trimEnd())
  expect(snippetOfSelection(' \n')).toBeUndefined()
})

test.each([
  ['Select Count Group By', 'scgb'],
  ['Transactions!', 'transactio'],
  ['…', ''],
])('%s suggests the prefix "%s"', (name, prefix) => expect(suggestPrefix(name)).toBe(prefix))
