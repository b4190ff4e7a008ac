// Asks an installed agent something short, such as its version.

import { agentEnvironment } from './agent-environment'
import { launchCommand } from './launch-command'
import { runCommand, type CommandResult } from './run-command'

export function runAgentCommand(
  path: string,
  args: readonly string[],
  timeoutMs: number,
): Promise<CommandResult> {
  return runCommand({ ...launchCommand(path, args), env: agentEnvironment(), timeoutMs })
}
