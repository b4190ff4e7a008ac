// Asks an installed agent something short, such as its version. It works in an empty folder: the settings of a
// project in which Ketrel was started could answer in its place.

import { agentEnvironment } from './agent-environment'
import { launchCommand } from './launch-command'
import { runCommand, type CommandResult } from './run-command'

export interface AgentPlace {
  readonly path: string
  readonly emptyFolder: string
}

export async function runAgentCommand(
  { path, emptyFolder }: AgentPlace,
  args: readonly string[],
  timeoutMs: number,
): Promise<CommandResult> {
  const launch = await launchCommand(path, args)
  return runCommand({ ...launch, cwd: emptyFolder, env: agentEnvironment(), timeoutMs })
}
