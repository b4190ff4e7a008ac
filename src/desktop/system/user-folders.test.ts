/*
 * Feeds made-up `reg query` output to the parser, so the Windows lookup is tested without a
 * registry.
 */
import { expect, test } from 'vitest'
import { foldersInRegistry } from './user-folders'

const DOWNLOADS = '{374DE290-123F-4565-9164-39C4925E467B}'
const answer = (documents: string) =>
  `\r\nHKEY_CURRENT_USER\\Software\\…\\User Shell Folders\r\n` +
  `    Desktop    REG_EXPAND_SZ    %USERPROFILE%\\Desktop\r\n` +
  `    Personal    REG_EXPAND_SZ    ${documents}\r\n    ${DOWNLOADS}    REG_SZ    D:\\New files\r\n\r\n`

test.each([
  ['%USERPROFILE%\\OneDrive - Shop\\Documents', 'C:\\Users\\ann\\OneDrive - Shop\\Documents'],
  ['C:\\B\uFFFDcher', undefined],
])('Windows keeps the documents in %s', (written, documents) => {
  // The variable's name differs in case from `%USERPROFILE%` and is found only because both are
  // upper-cased.
  const found = foldersInRegistry(answer(written), { UserProfile: 'C:\\Users\\ann' })
  expect(found).toEqual({ documents, downloads: 'D:\\New files' })
})
