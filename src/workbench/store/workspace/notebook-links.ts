// Which notebook of each workspace is open in place of a connection's own, kept between starts: without it, the next
// save would make a second file.

import { z } from 'zod'
import { remember, remembered } from '../../base/page-storage'

const KEY = 'ketrel.workspace.notebooks'

const NotebookLink = z.object({
  file: z.string(),
  rev: z.string().nullable(), // of the file as this page last read or wrote it
  name: z.string(),
  connectionId: z.string().nullable(), // whose notebook holds the cells of the file
  saved: z.string(), // what the file holds as far as this page knows, as `cellsMark` tells it
})
export type NotebookLink = z.infer<typeof NotebookLink>

const Links = z.record(z.string(), NotebookLink) // by workspace id

export function storedNotebookLink(workspaceId: string): NotebookLink | null {
  return readLinks()[workspaceId] ?? null
}

export function storeNotebookLink(workspaceId: string, link: NotebookLink): void {
  remember(KEY, JSON.stringify({ ...readLinks(), [workspaceId]: link }))
}

/** Forgets the files of a connection's notebook, also those of workspaces that are closed now. */
export function forgetNotebookLinks(connectionId: string | null): void {
  const links = Object.entries(readLinks())
  const others = links.filter(([, link]) => link.connectionId !== connectionId)
  if (others.length < links.length) remember(KEY, JSON.stringify(Object.fromEntries(others)))
}

/** A short text that differs when the cells read differently. */
export function cellsMark(cells: readonly { kind: string; content: string }[]): string {
  const text = JSON.stringify(cells.map(({ kind, content }) => [kind, content]))
  let mark = 0
  for (let index = 0; index < text.length; index++) {
    mark = (Math.imul(mark, 31) + text.charCodeAt(index)) | 0
  }
  return `${text.length}:${mark}`
}

function readLinks(): z.infer<typeof Links> {
  try {
    return Links.parse(JSON.parse(remembered(KEY) ?? '{}'))
  } catch {
    return {}
  }
}
