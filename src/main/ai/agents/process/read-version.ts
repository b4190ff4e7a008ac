// Which version of an agent is installed? It prints it among other words.

import type { CommandResult } from './run-command'
import { runAgentCommand, type AgentPlace } from './run-agent-command'

export const COMMAND_TIMEOUT_MS = 8_000

/** Undefined when it does not tell. */
export async function readVersion(agent: AgentPlace): Promise<string | undefined> {
  return versionIn(await runAgentCommand(agent, ['--version'], COMMAND_TIMEOUT_MS))
}

function versionIn({ ok, stdout }: CommandResult): string | undefined {
  return ok ? /(?<!\d)\d+\.\d+\.\d+[\w.+-]*/.exec(stdout)?.[0] : undefined
}
