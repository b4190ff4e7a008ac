// The index part of a request's path: a name, a list or a pattern, as the user wrote it.

export function encodeIndexPath(index: string): string {
  return index
    .split(',')
    .map((part) => encodeURIComponent(part.trim()).replaceAll('%2A', '*'))
    .join(',')
}
