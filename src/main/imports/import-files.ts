// Which files may be imported? Only those that the user picked for it, or named when starting Ketrel.

import { canonicalPath } from '../connections/canonical-path'

const picked = new Set<string>() // for as long as the application runs

export function allowImportPath(path: string): void {
  picked.add(canonicalPath(path))
}

export function assertPicked(path: string): void {
  if (!picked.has(canonicalPath(path))) throw new Error('Pick the file to import first.')
}
