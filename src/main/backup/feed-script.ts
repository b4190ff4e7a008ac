// Sends a script to psql while it is read, so that its size does not matter. psql takes the end of its input
// for the end of the script, whatever the reason: when reading fails, it is ended first, and what it had begun
// is rolled back.

import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { errorText } from '../../shared/errors/error-text'
import { commentOut } from './comment-out'
import { knowsRestrictions } from './find-tools'
import { readScript } from './read-script'

export interface RestoreScript {
  readonly path: string
  readonly gunzip: boolean
  readonly singleTransaction: boolean // begun by psql's arguments, committed here
  readonly restrictions: readonly number[] // lines at which an older psql would fail
}

/** Resolves to why the script was not read to its end; undefined when psql got all that it wanted. */
export async function feedScript(
  psql: ChildProcess,
  { path, gunzip, singleTransaction, restrictions }: RestoreScript,
): Promise<string | undefined> {
  const input = psql.stdin!
  const gone = new AbortController() // it ended, perhaps at an error of the script
  for (const event of ['exit', 'error']) psql.once(event, () => gone.abort())
  input.on('error', () => {}) // it stopped reading, and says why itself
  try {
    const isOlder = restrictions.length > 0 && !(await knowsRestrictions(psql.spawnfile))
    const script = readScript(path, gunzip)
    for await (const chunk of isOlder ? commentOut(script, restrictions) : script) {
      if (!input.write(chunk)) await once(input, 'drain', { signal: gone.signal })
    }
    // The first semicolon ends a last statement that has none.
    input.end(singleTransaction ? '\n;\nCOMMIT;\n' : '')
    return undefined
  } catch (error) {
    if (gone.signal.aborted) return undefined
    psql.kill('SIGKILL')
    return errorText(error)
  }
}
