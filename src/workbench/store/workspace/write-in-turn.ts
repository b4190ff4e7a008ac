// Writes to the workspace, one after the other: a second save that overtook the answer to the first would not know
// its version, and take the user's own text for a teammate's.

import { errorText } from '../../../shared/errors/error-text'
import { tellWorkspace } from './use-workspace'

let lastWrite = Promise.resolve()

/** Tells the user when it fails. */
export function writeInTurn(write: () => Promise<void>): Promise<void> {
  lastWrite = lastWrite.then(write).catch((error: unknown) => {
    tellWorkspace(`Could not save: ${errorText(error)}`)
  })
  return lastWrite
}
