import { baseName } from '../../../shared/data-files/data-file-kind'

/** A file as far as an audience may know it: the folders above it tell whose machine this is. */
export function pathLabel(presenting: boolean, path: string): string {
  return presenting ? baseName(path) : path
}
