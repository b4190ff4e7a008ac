// Asks Codex something short, in a process that ends with the answer.

import { errorText } from '../../../../shared/errors/error-text'
import { failureReason } from '../process/failure-reason'
import { launchCommand } from '../process/launch-command'
import { redactAgentText } from '../process/redact-agent-text'
import { WorkingTime } from '../process/working-time'
import { CodexServer } from './codex-server'

export interface CodexFacts {
  readonly version: string | undefined
  readonly home: string | undefined // where it keeps its files
  readonly startedAt: number // milliseconds
}

export interface CodexQuestion<Answer> {
  readonly path: string
  readonly emptyFolder: string // to work in
  readonly limitMs?: number
  readonly ask: (codex: CodexServer, facts: CodexFacts) => Promise<Answer>
}

const LIMIT_MS = 15_000

/** Rejects with the reason, fit to be shown, when Codex refuses, ends or takes too long. */
export async function askCodex<Answer>({
  path,
  emptyFolder,
  limitMs = LIMIT_MS,
  ask,
}: CodexQuestion<Answer>): Promise<Answer> {
  const startedAt = Date.now()
  const workingTime = new WorkingTime(limitMs)
  const launch = await launchCommand(path, ['app-server'])
  const codex = new CodexServer({ launch, cwd: emptyFolder, workingTime })
  try {
    const { userAgent, codexHome } = await codex.introduce('0')
    const version = /^[^/]*\/(\d+\.\d+\S*)/.exec(String(userAgent))?.[1]
    const home = typeof codexHome === 'string' && codexHome ? codexHome : undefined
    const answer = await ask(codex, { version, home, startedAt })
    if (codex.hasEnded) throw new Error('Codex stopped.')
    return answer
  } catch (error) {
    const reason = codex.hasEnded ? failureReason(await codex.ended) : errorText(error)
    throw new Error(redactAgentText(reason), { cause: error })
  } finally {
    codex.kill()
    await codex.ended
    workingTime.stop()
  }
}
