// Which entries of a folder does a file dialog show, and in what order?
import type { FileFilter } from '../../shared/shell/questions'
import type { FolderEntry } from '../../shared/shell/ui-messages'

export interface Arrangement {
  readonly foldersOnly: boolean
  readonly showHidden: boolean
  readonly filter: FileFilter | undefined
  readonly sortBy: 'name' | 'size' | 'changedAt'
  readonly descending: boolean
}

export function arrangeEntries(
  entries: readonly FolderEntry[],
  { foldersOnly, showHidden, filter, sortBy, descending }: Arrangement,
): FolderEntry[] {
  const names = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })
  const direction = descending ? -1 : 1
  return entries
    .filter(({ hidden }) => showHidden || !hidden)
    .filter(({ kind, name }) => kind === 'folder' || (!foldersOnly && passes(name, filter)))
    .sort((a, b) => {
      if (a.kind !== b.kind) return a.kind === 'folder' ? -1 : 1
      const difference = sortBy === 'name' ? names.compare(a.name, b.name) : a[sortBy] - b[sortBy]
      return difference * direction || names.compare(a.name, b.name)
    })
}

function passes(name: string, filter: FileFilter | undefined): boolean {
  if (!filter || filter.extensions.includes('*')) return true
  return filter.extensions.some((ending) => name.toLowerCase().endsWith(`.${ending.toLowerCase()}`))
}

/**
 * A name without an ending gets that of the chosen type, so that the file opens again by its type. Typed over the
 * proposed name, of which the ending stays, a whole name has it twice.
 */
export function withEnding(name: string, filter: FileFilter | undefined): string {
  const twice = filter?.extensions.find((ending) => name.endsWith(`.${ending}.${ending}`))
  if (twice) return name.slice(0, -twice.length - 1)
  const ending = filter?.extensions[0]
  if (!ending || ending === '*' || /[^/\\]\.[^/\\.]+$/.test(name)) return name
  return `${name.replace(/\.$/, '')}.${ending}`
}
