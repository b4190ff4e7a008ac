// A notebook as one Markdown text, which other programs can read.

import type { StoredCell } from './notebook-draft'

export function notebookDocument(
  cells: readonly StoredCell[],
  connectionName: string | undefined,
  now: Date,
): string {
  const head = [
    '---',
    'format: ketrel-notebook',
    `connection: ${connectionName ?? ''}`,
    `created: ${now.toISOString()}`,
    '---',
    '',
  ]
  const body = cells.flatMap(({ kind, content }) =>
    kind === 'md' ? [content, ''] : ['```sql', content, '```', ''],
  )
  return [...head, ...body].join('\n')
}

/** The first words of its notes, which a notebook is saved under unless it has a name already. */
export function notebookName(
  cells: readonly StoredCell[],
  connectionName: string | undefined,
): string {
  const note = cells.find(({ kind, content }) => kind === 'md' && content.trim() !== '')
  const [line = ''] = note?.content.trimStart().split(/\r?\n/) ?? []
  const title = line.replace(/^#+\s*/, '').trim()
  return (title || `${connectionName ?? 'Notebook'} notebook`).slice(0, MAX_NAME_CHARS)
}

const MAX_NAME_CHARS = 200
