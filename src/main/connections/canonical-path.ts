// One name for one file. Paths are compared by it wherever a choice of the user decides: a link that
// is put in a chosen file's place later leads elsewhere, and so has another name.

import { realpathSync } from 'node:fs'
import { basename, dirname, join, normalize } from 'node:path'

export function canonicalPath(path: string): string {
  const real = realPath(path)
  if (real) return real
  const folder = realPath(dirname(path)) // the file itself may be yet to come
  return folder ? join(folder, basename(path)) : normalize(path)
}

export function isSameFile(one: string, other: string): boolean {
  return canonicalPath(one) === canonicalPath(other)
}

function realPath(path: string): string | undefined {
  try {
    return realpathSync.native(path)
  } catch {
    return undefined
  }
}
