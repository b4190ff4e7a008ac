// Can the user who runs this application bundle also replace it?

import { accessSync, constants } from 'node:fs'
import { dirname, join } from 'node:path'

const MOVE_TO_APPLICATIONS = 'Move Ketrel to Applications to get automatic updates.'

/** The bundle that holds the program: the path up to its first folder that ends in `.app`. */
export function findAppBundle(program: string): string | undefined {
  return /^(.*?\/[^/]+\.app)(\/|$)/.exec(program)?.[1]
}

/** Returns why the user cannot replace the bundle, or undefined when they can. */
export function macRefusal(bundle: string | undefined): string | undefined {
  // Opened from where it was downloaded, an application runs from a read-only copy.
  if (!bundle || bundle.includes('/AppTranslocation/')) return MOVE_TO_APPLICATIONS
  const folder = dirname(bundle)
  const parent = writeRefusal(folder)
  if (parent === 'EROFS') return MOVE_TO_APPLICATIONS
  if (parent) return `Ketrel's folder (${folder}) is not writable by you. ${MOVE_TO_APPLICATIONS}`
  if (writeRefusal(bundle) || writeRefusal(join(bundle, 'Contents'))) {
    return `Ketrel's files are owned by another user. ${MOVE_TO_APPLICATIONS}`
  }
  return undefined
}

function writeRefusal(folder: string): string | undefined {
  try {
    accessSync(folder, constants.W_OK)
    return undefined
  } catch (error) {
    return (error as NodeJS.ErrnoException).code ?? 'EACCES'
  }
}
