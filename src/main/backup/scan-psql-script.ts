// Reads a restore script to its end before psql gets it, however large it is.

import { findPsqlProblem, type PsqlProblem } from '../../shared/sql/psql-script'
import { readScript } from './read-script'

/** Fails when the file cannot be read or unpacked to its end: such a script is not known to be clean. */
export function scanPsqlScript(path: string, gunzip: boolean): Promise<PsqlProblem | null> {
  return findPsqlProblem(decode(readScript(path, gunzip)))
}

async function* decode(bytes: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  for await (const chunk of bytes) yield decoder.decode(chunk, { stream: true })
  yield decoder.decode()
}
