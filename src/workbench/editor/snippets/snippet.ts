// A piece of SQL with places to fill in, called in the editor by its prefix. The places are tab stops in the
// editor's own notation: $1, ${2:label}, ${3|one,other|}, and $0 for where the caret ends.

import type { UserSnippetShape } from '../../../shared/settings/user-snippet'

export type Snippet = Pick<UserSnippetShape, 'name' | 'prefix' | 'description' | 'body'>

/** The body as plain text, each place filled with its label or its first choice. */
export function previewBody(body: string): string {
  return withoutEscapes(
    body
      .replace(/\$\{\d+\|([^,|]*)(?:,[^|]*)?\|\}/g, '$1')
      // An unclosed place matches too, and stays: tried anew from each of many, the search would take seconds.
      .replace(/\$\{\d+:((?:\\.|[^\\}])*)(\}?)/g, (place, label: string, end) =>
        end ? label : place,
      )
      .replace(/(?<!\\)\$(?:\d+|\{\d+\})/g, ''),
  )
}

/** "1:table", "2", …, with 0 last. A choice is named by the first thing that it offers. */
export function snippetTabStops(body: string): string[] {
  const labels = new Map<number, string>()
  // After the last brace, only plain ones are left. Many unclosed ones would each be searched to the end.
  const closed = body.lastIndexOf('}') + 1
  const found = [
    ...body.slice(0, closed).matchAll(TAB_STOP),
    ...body.slice(closed).matchAll(PLAIN_TAB_STOP),
  ]
  for (const [, plain, braced, label, choice] of found) {
    const stop = Number(plain ?? braced)
    labels.set(stop, labels.get(stop) || (label ?? choice ?? ''))
  }
  const order = (stop: number) => (stop === 0 ? Infinity : stop)
  return [...labels]
    .sort(([a], [b]) => order(a) - order(b))
    .map(([stop, label]) => (label ? `${stop}:${label}` : String(stop)))
}

const PLAIN_TAB_STOP = /(?<!\\)\$(\d+)/g
const TAB_STOP = /(?<!\\)\$(?:(\d+)|\{(\d+)(?::([^}]*)|\|([^,|]*)(?:,[^|]*)?\|)?\})/g

/** What to fill the snippet editor with for a selection; undefined when nothing is selected. */
export function snippetOfSelection(selection: string): Snippet | undefined {
  if (!selection.trim()) return undefined
  const name = selection.trim().split(/\s+/).slice(0, 4).join(' ').slice(0, 40)
  const body = `${escapeTabStops(selection.trimEnd())}$0`
  return { name, prefix: suggestPrefix(name), description: '', body }
}

/** "select" for a single word, "scgb" for Select Count Group By. */
export function suggestPrefix(name: string): string {
  const words = name
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter(Boolean)
  const prefix = words.length > 1 ? words.map((word) => word[0]).join('') : (words[0] ?? '')
  return prefix.slice(0, 10)
}

export function escapeTabStops(text: string): string {
  return text.replace(/[\\$}]/g, String.raw`\$&`)
}

function withoutEscapes(text: string): string {
  return text.replace(/\\([\\$}])/g, '$1')
}
