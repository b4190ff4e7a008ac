// A shared notebook, in a file of its own.

import { z } from 'zod'
import { NotebookSchema } from '../../shared/workspace/workspace-files'
import { jsonFile } from './text-file'

export const NOTEBOOK_SUFFIX = '.ketrel-notebook.json'

const NotebookFile = NotebookSchema.extend({ version: z.literal(1) })

/** Undefined for whatever is no notebook of this version. */
export function parseNotebookFile(text: string): NotebookSchema | undefined {
  try {
    const { name, connection, cells } = NotebookFile.parse(JSON.parse(text))
    return { name, ...(connection && { connection }), cells }
  } catch {
    return undefined
  }
}

export function serializeNotebookFile({ name, connection, cells }: NotebookSchema): string {
  return jsonFile({
    version: 1,
    name,
    ...(connection && { connection }),
    cells: cells.map(({ id, kind, content }) => ({ id, kind, content })),
  })
}
