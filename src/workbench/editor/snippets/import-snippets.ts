import type { UserSnippetShape } from '../../../shared/settings/user-snippet'
import { freshId } from '../../store/session/workbench-tab'
import { prefixTaken, upsertSnippet } from './snippet-list'
import { dedupeImports, parseSnippetImport } from './snippets-file'

const LONGEST_PREFIX = 40

/** Returns the list with the snippets of a file added, how many these were, and a message for the user. */
export function importSnippets(
  text: string,
  list: readonly UserSnippetShape[],
  now: number,
): { snippets: readonly UserSnippetShape[]; taken: number; status: string } {
  const { accepted, skipped } = parseSnippetImport(text)
  const { fresh, duplicates } = dedupeImports(accepted, list)
  const snippets = fresh.reduce(
    (grown, snippet) =>
      upsertSnippet(grown, { ...snippet, prefix: freePrefix(grown, snippet.prefix) }, now, freshId),
    list,
  )
  const status = [
    `Imported ${fresh.length}`,
    ...(duplicates > 0 ? [`${duplicates} already present`] : []),
    ...(skipped.length > 0 ? [`${skipped.length} skipped (${skipped[0]})`] : []),
  ]
  return { snippets, taken: fresh.length, status: status.join(' · ') }
}

function freePrefix(list: readonly UserSnippetShape[], prefix: string): string {
  let free = prefix
  for (let number = 2; prefixTaken(list, free); number++) {
    free = `${prefix.slice(0, LONGEST_PREFIX - String(number).length)}${number}`
  }
  return free
}
