/*
 * Parses small notes and compares the result with short strings, since the nested block objects
 * would be long to write out. Each row of the table goes through parseMarkdown, then blockTags
 * turns every block into one string and calls tags for the inline content. The second test checks
 * speed instead of structure, with very long runs of markers.
 */
import { expect, test } from 'vitest'
import { parseMarkdown, type Inline, type MarkdownBlock } from './parse-markdown'

/** Written as tags, which is short to read. */
function tags(content: Inline): string {
  // Ends its recursion at runs that hold `text`. The other runs hold further runs, so emphasis
  // inside a link comes out as one tag within another.
  return content
    .map((run) => {
      if ('text' in run) return run.kind === 'code' ? `<code>${run.text}</code>` : run.text
      const opening = run.kind === 'link' ? `link ${run.href}` : run.kind
      return `<${opening}>${tags(run.content)}</${run.kind}>`
    })
    .join('')
}

function blockTags(block: MarkdownBlock): string {
  if (block.kind === 'hr') return 'hr'
  if (block.kind === 'code') return `code: ${block.text}`
  if ('items' in block) return `${block.kind}: ${block.items.map(tags).join(' | ')}`
  return `${block.kind === 'heading' ? `h${block.level}` : block.kind}: ${tags(block.content)}`
}

test.each([
  ['## Sales by city ##', ['h2: Sales by city']],
  ['#tag', ['p: #tag']],
  ['####### seven', ['p: ####### seven']],
  ['one\r\n  two  \r\n\r\nthree', ['p: one two', 'p: three']],
  ['```sql\nselect 1\n\n# no\n```\nafter', ['code: select 1\n\n# no', 'p: after']],
  ['```\nopen', ['code: open']],
  ['``` sql and more\nx\n```\ny', ['p: ``` sql and more x', 'code: y']],
  ['- - -', ['hr']],
  ['> a\n>b\nc', ['quote: a b', 'p: c']],
  ['3. a\n4. b\n- c\n- - -', ['ol: a | b', 'ul: c', 'hr']],
  ['2 * 3 * 4, snake_case_name, a*b*c', ['p: 2 * 3 * 4, snake_case_name, a<em>b</em>c']],
  ['**bold *both*** `**code**`', ['p: <strong>bold *both</strong>* <code>**code**</code>']],
  ['\\*plain\\* \\a ``', ['p: *plain* \\a ``']],
  ['[a *b*](https://x.org/a)', ['p: <link https://x.org/a>a <em>b</em></link>']],
  ['[a](javascript:alert) [b](https://x y)', ['p: [a](javascript:alert) [b](https://x y)']],
  ['<img src=x onerror=alert(1)>', ['p: <img src=x onerror=alert(1)>']],
  [' \n', []],
])('%j', (text, blocks) => {
  expect(parseMarkdown(text).map(blockTags)).toEqual(blocks)
})

test('no note takes long to read', () => {
  // Time that grows with the square of the text would be minutes, and end the test.
  const size = 200_000
  // Each piece fills about 200,000 characters, once alone and once before the end of a link.
  // Alone, a search for a closing mark may find nothing; with the tail, `](` stands only at the
  // far end for pieces such as `[`.
  const hostile = ['[', '*', '`', '**a', '_', '[a](', '# ', '- ', '``` ', '> ', '\\'].flatMap(
    (piece) => [
      piece.repeat(size / piece.length),
      `${piece.repeat(size / piece.length)}](https://x.org) x!`,
    ],
  )
  // The result only has to hold something. What fails a slow parser is the time limit of the test.
  for (const note of hostile) expect(parseMarkdown(note)).not.toEqual([])
})
