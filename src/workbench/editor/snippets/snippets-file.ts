// Snippets as a JSON file, to keep or to give to others. Files of other editors are read as well: they map
// names to snippets, and write a body as a list of lines.

import { isRecord } from '../../../shared/is-record'
import type { Snippet } from './snippet'
import { validateSnippet } from './validate-snippet'

/**
 * One file can fill both lists, since a bad entry does not stop the rest.
 */
export interface SnippetImport {
  readonly accepted: Snippet[]
  readonly skipped: string[] // why, one message for each
}

export function exportSnippetsJson(list: readonly Snippet[]): string {
  // The fields are picked by name, so the id and the times of a user's snippet stay out of the
  // file.
  const snippets = list.map(({ name, prefix, description, body }) => ({
    name,
    prefix,
    description,
    body,
  }))
  return `${JSON.stringify({ ketrelSnippets: 1, snippets }, null, 2)}\n`
}

export function parseSnippetImport(text: string): SnippetImport {
  const accepted: Snippet[] = []
  const skipped: string[] = []
  let entries: [string, unknown][] | undefined
  try {
    // JSON of an unsuitable shape, such as `3`, gives undefined here and gets a message of its own
    // below, apart from text that does not parse.
    entries = entriesOf(JSON.parse(text))
  } catch {
    return { accepted, skipped: ['The file is not valid JSON.'] }
  }
  if (!entries) return { accepted, skipped: ['Expected a JSON object or array of snippets.'] }
  for (const [key, entry] of entries) {
    if (!isRecord(entry)) {
      skipped.push(`${key}: not an object`)
      continue
    }
    const snippet = readSnippet(key, entry)
    const problem = validateSnippet(snippet)
    // An entry without a name is reported by its key, for instance `#1: Name is required`.
    if (problem) skipped.push(`${snippet.name || key}: ${problem}`)
    else accepted.push(snippet)
  }
  return { accepted, skipped }
}

/** Without those that are there already, or twice in the file. */
export function dedupeImports(
  incoming: readonly Snippet[],
  existing: readonly Snippet[],
): { fresh: Snippet[]; duplicates: number } {
  // The name does not count, but capitals do. Writing the pair as JSON keeps its two parts
  // distinct, so different pairs cannot give the same key.
  const keyOf = ({ prefix, body }: Snippet) => JSON.stringify([prefix, body])
  const known = new Set(existing.map(keyOf))
  const fresh = incoming.filter((snippet) => {
    const key = keyOf(snippet)
    // `add` returns the set, which is truthy, so the first of several equal entries passes and the
    // later ones are found in `known`.
    return !known.has(key) && known.add(key)
  })
  return { fresh, duplicates: incoming.length - fresh.length }
}

function entriesOf(json: unknown): [string, unknown][] | undefined {
  const numbered = (list: unknown[]) =>
    list.map((entry, index): [string, unknown] => [`#${index + 1}`, entry])
  if (Array.isArray(json)) return numbered(json)
  if (!isRecord(json)) return undefined
  // The shape that `exportSnippetsJson` writes. If `snippets` is no array, it is taken for the
  // name of a snippet like the other keys.
  if (Array.isArray(json.snippets)) return numbered(json.snippets)
  // Left in, the marker would be reported as an entry that is not an object.
  return Object.entries(json).filter(([key]) => key !== 'ketrelSnippets')
}

function readSnippet(key: string, entry: Record<string, unknown>): Snippet {
  const { name, prefix, description, body } = entry
  // Items that are not strings are dropped. An empty list gives an empty body, which
  // `validateSnippet` then refuses.
  const lines = Array.isArray(body) ? body.filter((line) => typeof line === 'string') : undefined
  const called = Array.isArray(prefix) ? (prefix as unknown[])[0] : prefix
  // A position such as `#2` is no name. Emptied here, it lets `validateSnippet` ask for one.
  const keyName = /^#\d+$/.test(key) ? '' : key
  // A long name or description is cut, while a long prefix or body is left whole for
  // `validateSnippet` to refuse, as cutting SQL would change what it does.
  return {
    name: (textOf(name).trim() || keyName).slice(0, 120),
    prefix: textOf(called).trim(),
    description: textOf(description).slice(0, 300),
    body: lines?.join('\n') ?? textOf(body),
  }
}

/**
 * A field that is absent or of another type becomes empty text, so a malformed entry ends in a
 * message and not in an exception.
 */
function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}
