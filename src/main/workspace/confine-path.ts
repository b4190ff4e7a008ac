// Does a path stay where it belongs? Those of a workspace come from the page and from files that other people
// wrote, and may neither name nor link to anything outside.

import { realpathSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { stillWorking } from '../../desktop/files/still-working'

const LONGEST_PATH = 1_024
const LONGEST_QUERY_PATH = 300
const LONGEST_FILE_NAME = 200
const ABSOLUTE = /^([A-Za-z]:|\\|\/\/)/ // of any system, as the workspace is shared between them
const NOT_IN_NAMES = /[\0<>:"|?*\\]/

/** The absolute path; throws when it lies outside the folder, also by a link on the way. */
export function confinePath(folder: string, path: string): string {
  if (path === '' || path.length > LONGEST_PATH || path.includes('\0')) {
    throw new Error('Invalid path')
  }
  if (isAbsolute(path) || ABSOLUTE.test(path)) throw new Error('Absolute paths are not allowed')
  const target = resolve(folder, path)
  if (!isInside(folder, target) || !isInside(realPathOf(folder), realPathOf(target))) {
    throw new Error('Path is outside the workspace')
  }
  return target
}

export function assertQueryPath(path: string): void {
  if (!/\.sql$/i.test(path) || path.length > LONGEST_QUERY_PATH) {
    throw new Error('Query files must end in .sql')
  }
  const isName = (part: string) => !['', '.', '..'].includes(part) && !NOT_IN_NAMES.test(part)
  if (!path.split('/').every(isName)) throw new Error('Invalid query path')
}

export function assertFileName(name: string, suffix: string): void {
  const isName = name.endsWith(suffix) && name !== suffix && name.length <= LONGEST_FILE_NAME
  if (!isName || name.startsWith('.') || name.includes('/') || NOT_IN_NAMES.test(name)) {
    throw new Error('Invalid file name')
  }
}

function isInside(folder: string, target: string): boolean {
  const path = relative(folder, target)
  return path !== '..' && !path.startsWith(`..${sep}`) && !isAbsolute(path)
}

/** What does not exist yet is taken to come into the nearest folder that does. */
function realPathOf(path: string): string {
  stillWorking()
  try {
    return realpathSync(path)
  } catch (error) {
    if ((error as { code?: unknown }).code !== 'ENOENT' || dirname(path) === path) throw error
    return join(realPathOf(dirname(path)), basename(path))
  }
}
