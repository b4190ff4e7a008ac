// Is a chosen backup an archive for pg_restore, or a script for psql? The user may know better.

export type RestoreKind = 'archive' | 'plain'

export function restoreKindOf(path: string, isFolder: boolean): RestoreKind {
  return isFolder || /\.(?:dump|backup|tar|pgdump)$/i.test(path) ? 'archive' : 'plain'
}
