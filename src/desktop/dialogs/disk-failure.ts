// Why did the disk refuse? The end of a sentence for the user.

import { errorText } from '../../shared/errors/error-text'
import type { SilentError } from '../files/still-working'

/**
 * Gives a lower-case phrase without a full stop, because callers put it after a colon and end the
 * sentence themselves.
 */
export function reasonOf(error: unknown): string {
  const { code, mayBeDone } = error as NodeJS.ErrnoException &
    Partial<Pick<SilentError, 'mayBeDone'>>
  if (code === 'EACCES' || code === 'EPERM') return 'you have no permission'
  if (code === 'EBUSY') return 'another program has it open'
  if (code === 'ENOENT') return 'it does not exist'
  if (code === 'EISDIR') return 'it is a folder'
  if (code === 'ENOSPC') return 'the disk is full'
  if (code === 'ENOTDIR') return 'it is no folder'
  if (code === 'EEXIST') return 'the name is taken'
  if (code === 'EROFS') return 'the disk is read-only'
  if (code === 'ENAMETOOLONG') return 'the name is too long'
  // Comes before the `ESILENT` test, so an error with both marks warns that the text may have been
  // written.
  if (mayBeDone) {
    return 'its drive or network share stopped answering at the last moment, so it may hold the new text all the same'
  }
  if (code === 'ESILENT') return "its drive or network share doesn't answer"
  // Errors without a known code, including those that did not come from the disk, are told in
  // their own words.
  return errorText(error)
}
