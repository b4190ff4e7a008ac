// What can the installed Claude Code do? It is asked once; a program that was updated is asked again.

import { statSync } from 'node:fs'
import { COMMAND_TIMEOUT_MS, readVersion } from '../process/read-version'
import { runAgentCommand, type AgentPlace } from '../process/run-agent-command'

export interface ClaudeCodeFacts {
  readonly version: string | undefined
  readonly takesEffort: boolean
}

const known = new Map<string, ClaudeCodeFacts>()

export async function claudeCodeFacts(agent: AgentPlace): Promise<ClaudeCodeFacts> {
  const key = fingerprint(agent.path)
  const remembered = known.get(key)
  if (remembered) return remembered
  const [version, help] = await Promise.all([
    readVersion(agent),
    runAgentCommand(agent, ['--help'], COMMAND_TIMEOUT_MS),
  ])
  const facts = { version, takesEffort: help.ok && /(?<![\w-])--effort(?![\w-])/.test(help.stdout) }
  if (version && help.ok) known.set(key, facts)
  return facts
}

function fingerprint(path: string): string {
  try {
    const { size, mtimeMs } = statSync(path)
    return [path, size, mtimeMs].join('\0')
  } catch {
    return path
  }
}
