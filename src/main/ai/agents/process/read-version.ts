// Which version of an agent is installed? The program prints the number among other words.

import type { CommandResult } from './run-command'
import { runAgentCommand, type AgentPlace } from './run-agent-command'

export const COMMAND_TIMEOUT_MS = 8_000

/** Resolves to undefined when the program prints no version. */
export async function readVersion(agent: AgentPlace): Promise<string | undefined> {
  return versionIn(await runAgentCommand(agent, ['--version'], COMMAND_TIMEOUT_MS))
}

function versionIn({ ok, stdout }: CommandResult): string | undefined {
  return ok ? /(?<!\d)\d+\.\d+\.\d+[\w.+-]*/.exec(stdout)?.[0] : undefined
}
