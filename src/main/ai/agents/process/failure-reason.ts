// Why did a program not answer? One clause for "Codex did not answer: …".

import type { CommandResult } from './run-command'
import type { AgentEnd } from './agent-process'
import { withoutSecrets } from './redact-agent-text'

const MAX_LINE_LENGTH = 160

export type FailedEnd = Pick<AgentEnd, 'code' | 'signal' | 'startError' | 'timedOut' | 'errorTail'>

export function failureReason(end: FailedEnd | undefined): string {
  if (!end) return 'no answer'
  if (end.startError === 'ENOENT') return 'the program was not found (ENOENT)'
  if (end.startError) return `could not start (${end.startError})`
  if (end.timedOut) return 'no answer in time'
  const lines = withoutSecrets(end.errorTail)
    .split('\n')
    .flatMap((line) => line.trim() || [])
  // A script whose interpreter is missing: its line says it all.
  const missing = lines.find(
    (line) => line.startsWith('env: ') && /no such file or directory/i.test(line),
  )
  if (missing) return missing
  const how = end.signal ? `stopped by ${end.signal}` : `exited with code ${end.code ?? '?'}`
  const last = lines.at(-1)
  return last ? `${how}: ${last.slice(0, MAX_LINE_LENGTH)}` : how
}

export function commandFailure(result: CommandResult): string {
  return failureReason({ ...result, errorTail: result.stderr })
}
