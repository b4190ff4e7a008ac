// Which files may be imported? Only those that the user picked for it, or named when starting Ketrel.

import { files } from '../../desktop/files/in-file-process'

const picked = new Set<string>() // for as long as the application runs

export async function allowImportPath(path: string): Promise<void> {
  picked.add(await files.canonicalPath(path))
}

export async function assertPicked(path: string): Promise<void> {
  if (picked.has(await files.canonicalPath(path))) return
  throw new Error('Pick the file to import first.')
}
