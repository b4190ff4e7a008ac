// What finding and replacing makes of a list of texts. It knows nothing of cells, so that it can run beside
// the page: a badly chosen expression may search for minutes.

import { plural } from '../../../shared/plural'

export interface FindOptions {
  readonly find: string
  readonly replace: string
  readonly caseSensitive: boolean
  readonly wholeCell: boolean
  readonly regex: boolean
}

export interface Replacements {
  readonly changed: readonly { readonly index: number; readonly text: string }[]
  readonly occurrences: number // in the changed texts
  readonly error?: string
}

export const NOTHING_FOUND: Replacements = { changed: [], occurrences: 0 }

export function replaceTexts(
  texts: readonly (string | null | undefined)[],
  options: FindOptions,
): Replacements {
  const { find, replace, regex } = options
  if (find === '') return { ...NOTHING_FOUND, error: 'Enter text to find.' }
  let pattern: RegExp
  try {
    pattern = compile(options)
  } catch (error) {
    const reason = (error as Error).message.replace(/^Invalid regular expression: /, '')
    return { ...NOTHING_FOUND, error: `Invalid regular expression: ${reason}` }
  }
  const changed: { index: number; text: string }[] = []
  let occurrences = 0
  for (const [index, text] of texts.entries()) {
    // An expression may mean an empty text, such as ^$.
    if (text === null || text === undefined || (text === '' && !regex)) continue
    const count = text.match(pattern)?.length ?? 0
    if (count === 0) continue
    // Given as a text, the replacement would have its $ signs read.
    const next = regex ? text.replace(pattern, replace) : text.replace(pattern, () => replace)
    if (next === text) continue
    changed.push({ index, text: next })
    occurrences += count
  }
  return { changed, occurrences }
}

function compile({ find, caseSensitive, wholeCell, regex }: FindOptions): RegExp {
  const source = regex ? find : find.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
  const whole = wholeCell ? `^(?:${source})$` : source
  const flags = caseSensitive ? 'g' : 'gi'
  try {
    return new RegExp(whole, `${flags}u`) // a character of two code units is one
  } catch {
    return new RegExp(whole, flags) // the stricter reading refuses harmless escapes such as \-
  }
}

/** What would change, or why nothing does. */
export function describeReplacements({ changed, occurrences, error }: Replacements): string {
  if (error !== undefined) return error
  if (changed.length === 0) return 'No matches.'
  const cells = plural(changed.length, 'cell')
  const count = (value: number) => value.toLocaleString('en-US')
  return occurrences === changed.length
    ? `${count(changed.length)} ${cells} will change.`
    : `${count(changed.length)} ${cells} will change (${count(occurrences)} replacements).`
}
