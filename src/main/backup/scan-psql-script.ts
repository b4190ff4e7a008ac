// Reads a restore script to its end before psql gets it, however large it is.

import { createReadStream } from 'node:fs'
import { pipeline } from 'node:stream/promises'
import { createGunzip } from 'node:zlib'
import { findPsqlProblem } from '../../shared/sql/psql-script'
import type { PsqlProblem } from '../../shared/sql/psql-script'

/** Fails when the file cannot be read or unpacked to its end: such a script is not known to be clean. */
export async function scanPsqlScript(path: string, gunzip: boolean): Promise<PsqlProblem | null> {
  const file = createReadStream(path)
  const judge = (bytes: AsyncIterable<Uint8Array>) => findPsqlProblem(decode(bytes))
  return gunzip ? pipeline(file, createGunzip(), judge) : pipeline(file, judge)
}

async function* decode(bytes: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  for await (const chunk of bytes) yield decoder.decode(chunk, { stream: true })
  yield decoder.decode()
}
