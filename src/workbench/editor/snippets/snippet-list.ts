// The user's snippets, newest first: how one is added, replaced and removed.

import type { UserSnippetShape } from '../../../shared/settings/user-snippet'
import { BUILTIN_SNIPPETS } from './builtin-snippets'
import type { Snippet } from './snippet'

/**
 * With the id of a listed snippet the draft replaces it. Without an id, or with one that is not in
 * the list, it is added.
 */
export type SnippetDraft = Snippet & { readonly id?: string | undefined }

export function upsertSnippet(
  list: readonly UserSnippetShape[],
  draft: SnippetDraft,
  now: number,
  newId: () => string,
): UserSnippetShape[] {
  // The body keeps its outer blanks, as they are part of the text to insert.
  const fields = {
    name: draft.name.trim(),
    prefix: draft.prefix.trim(),
    description: draft.description.trim(),
    body: draft.body,
  }
  // With no match the index is -1 and `list[-1]` is undefined, so the draft is added as new.
  const index = list.findIndex(({ id }) => id === draft.id)
  const existing = list[index]
  // `fields` holds neither `id` nor `createdAt`, so both stay as they were. `with` copies the list
  // and leaves the caller's own unchanged.
  if (existing) return list.with(index, { ...existing, ...fields, updatedAt: now })
  return [{ id: newId(), ...fields, createdAt: now, updatedAt: now }, ...list]
}

export function removeSnippet(list: readonly UserSnippetShape[], id: string): UserSnippetShape[] {
  return list.filter((snippet) => snippet.id !== id)
}

export function prefixTaken(
  list: readonly UserSnippetShape[],
  prefix: string,
  exceptId?: string,
): boolean {
  return list.some((snippet) => snippet.id !== exceptId && isSamePrefix(snippet.prefix, prefix))
}

/** What the editor offers: a user's snippet takes the place of a built-in one with its prefix. */
export function offeredSnippets(list: readonly Snippet[]): readonly Snippet[] {
  // The user's snippets are not compared with each other: two that share a prefix are both
  // offered.
  const isFree = ({ prefix }: Snippet) => !list.some((own) => isSamePrefix(own.prefix, prefix))
  return [...list, ...BUILTIN_SNIPPETS.filter(isFree)]
}

function isSamePrefix(one: string, other: string): boolean {
  return one.trim().toLowerCase() === other.trim().toLowerCase()
}
