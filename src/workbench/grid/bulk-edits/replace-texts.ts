// Finds and replaces in a list of texts. It knows nothing of cells, so that it can run in a worker: a badly
// chosen expression may search for minutes.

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
    // Only an expression, such as ^$, can match an empty text.
    if (text === null || text === undefined || (text === '' && !regex)) continue
    const count = text.match(pattern)?.length ?? 0
    if (count === 0) continue
    // In a replacement given as a string, `replace` would interpret the $ signs.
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
    return new RegExp(whole, `${flags}u`) // with u, a character of two code units counts as one
  } catch {
    return new RegExp(whole, flags) // u refuses harmless escapes such as \-
  }
}

/** Says how many cells would change, or why none does. */
export function describeReplacements({ changed, occurrences, error }: Replacements): string {
  if (error !== undefined) return error
  if (changed.length === 0) return 'No matches.'
  const cells = plural(changed.length, 'cell')
  const count = (value: number) => value.toLocaleString('en-US')
  return occurrences === changed.length
    ? `${count(changed.length)} ${cells} will change.`
    : `${count(changed.length)} ${cells} will change (${count(occurrences)} replacements).`
}
