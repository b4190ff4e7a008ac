// What can the installed Claude Code do? It is asked once; a program that was updated is asked again.

import { files } from '../../../../desktop/files/in-file-process'
import { COMMAND_TIMEOUT_MS, readVersion } from '../process/read-version'
import { runAgentCommand, type AgentPlace } from '../process/run-agent-command'

export interface ClaudeCodeFacts {
  readonly version: string | undefined
  readonly takesEffort: boolean
}

const known = new Map<string, ClaudeCodeFacts>()

export async function claudeCodeFacts(agent: AgentPlace): Promise<ClaudeCodeFacts> {
  // The key changes with the file's size or time of change, so an updated program misses the map
  // and is asked again.
  const key = await fingerprint(agent.path)
  const remembered = known.get(key)
  if (remembered) return remembered
  const [version, help] = await Promise.all([
    readVersion(agent),
    runAgentCommand(agent, ['--help'], COMMAND_TIMEOUT_MS),
  ])
  // The lookarounds demand the whole option: "--effort <level>" matches, "--effort-level" does
  // not.
  const facts = { version, takesEffort: help.ok && /(?<![\w-])--effort(?![\w-])/.test(help.stdout) }
  // Only a complete answer is remembered. If either command fails, this caller gets what is known
  // and the next call asks again.
  if (version && help.ok) known.set(key, facts)
  return facts
}

async function fingerprint(path: string): Promise<string> {
  try {
    const { size, changedAt } = await files.stat(path)
    return [path, size, changedAt].join('\0')
  } catch {
    return path
  }
}
