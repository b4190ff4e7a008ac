// May psql run a restore script? The script is read to its end before psql gets it, however large it is.

import {
  describePsqlProblem,
  findPsqlProblem,
  type PsqlScriptOptions,
} from '../../shared/sql/psql-script'
import { readScript, type ScriptSource } from './read-script'

/**
 * Returns the lines that psql must get in other words. Fails when the script may not run, and when it
 * cannot be read or unpacked to its end: it is then not known to be clean.
 */
export async function scanPsqlScript(
  source: ScriptSource,
  options?: Omit<PsqlScriptOptions, 'onRewrite'>,
  stopped?: AbortSignal,
): Promise<number[]> {
  const rewritten: number[] = []
  const script = decode(readScript(source), stopped)
  const onRewrite = (line: number) => rewritten.push(line)
  const problem = await findPsqlProblem(script, { ...options, onRewrite })
  if (problem) throw new Error(describePsqlProblem(problem))
  return rewritten
}

async function* decode(
  bytes: AsyncIterable<Uint8Array>,
  stopped: AbortSignal | undefined,
): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  for await (const chunk of bytes) {
    stopped?.throwIfAborted()
    yield decoder.decode(chunk, { stream: true })
  }
  yield decoder.decode()
}
