// The team's snippets for the editor, in one file.

import { z } from 'zod'
import { SnippetSchema } from '../../shared/workspace/workspace-files'
import { jsonFile } from './text-file'

const SnippetsFile = z.object({ version: z.literal(1), snippets: z.array(z.unknown()) })
const StoredSnippet = SnippetSchema.extend({ description: z.string().max(500).default('') })

const order = new Intl.Collator()

/** Returns the snippets that can be used, and names what is wrong with the others. */
export function parseSnippetsFile(text: string): { snippets: SnippetSchema[]; problems: string[] } {
  let file: unknown
  try {
    file = JSON.parse(text)
  } catch {
    return { snippets: [], problems: ['snippets.json is not valid JSON'] }
  }
  const { data } = SnippetsFile.safeParse(file)
  if (!data) {
    return {
      snippets: [],
      problems: ['snippets.json must be {"version": 1, "snippets": [...]}'],
    }
  }
  const snippets: SnippetSchema[] = []
  const problems: string[] = []
  for (const [index, entry] of data.snippets.entries()) {
    const parsed = StoredSnippet.safeParse(entry)
    if (parsed.success) snippets.push(parsed.data)
    else problems.push(`snippets[${index}]: ${parsed.error.issues[0]?.message ?? 'invalid'}`)
  }
  return { snippets, problems }
}

/** Sorted, so that two people's additions rarely meet in the same lines. */
export function serializeSnippetsFile(snippets: readonly SnippetSchema[]): string {
  return jsonFile({
    version: 1,
    snippets: snippets
      .map(({ name, prefix, description, body }) => ({ name, prefix, description, body }))
      .sort((a, b) => order.compare(a.prefix, b.prefix) || order.compare(a.name, b.name)),
  })
}
