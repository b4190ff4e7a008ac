import { baseName } from '../../../shared/data-files/data-file-kind'

/**
 * The path of a file, or only its name while others may be looking: the folders above it show whose machine this is.
 */
export function pathLabel(presenting: boolean, path: string): string {
  return presenting ? baseName(path) : path
}
