// What does a coding agent see of our environment? What a terminal would give it, and nothing that is ours.

import { shellEnvironment } from './shell-environment'

export function agentEnvironment(extra: NodeJS.ProcessEnv = {}): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(([name]) => !/^KETREL_/i.test(name))
  return { ...Object.fromEntries(inherited), ...shellEnvironment.variables, ...extra }
}

export function codexEnvironment(extra: NodeJS.ProcessEnv = {}): NodeJS.ProcessEnv {
  return { CODEX_INTERNAL_ORIGINATOR_OVERRIDE: 'Ketrel', ...agentEnvironment(extra) }
}

export function claudeCodeEnvironment(): NodeJS.ProcessEnv {
  return agentEnvironment({
    CLAUDE_CODE_DISABLE_AUTO_MEMORY: '1',
    // Otherwise an "@/path" anywhere in the conversation, a quoted cell included, sends that local file along.
    CLAUDE_CODE_DISABLE_ATTACHMENTS: '1',
  })
}
