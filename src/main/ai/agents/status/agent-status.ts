// Is a coding agent installed, which version, and is it signed in? The program itself is asked.

import {
  AGENT_NAMES,
  type AgentCliStatus,
  type AiCliProvider,
} from '../../../../shared/ai/cli-agents'
import { errorText } from '../../../../shared/errors/error-text'
import { askCodex } from '../codex/ask-codex'
import type { CodexServer } from '../codex/codex-server'
import { describeSilence } from '../describe-agent-end'
import { commandFailure } from '../process/failure-reason'
import { findAgent } from '../process/find-agent'
import { parseLine } from '../process/parse-line'
import { readVersion } from '../process/read-version'
import { runAgentCommand, type AgentPlace } from '../process/run-agent-command'
import { claudeCodeSignIn, codexSignIn, type SignIn } from './read-sign-in'

/**
 * Applies to the question put to Claude Code. Codex is asked through its server instead.
 */
const AUTH_TIMEOUT_MS = 10_000

const SIGN_IN_FIRST: Readonly<Record<AiCliProvider, string>> = {
  codex: 'Not signed in. Run `codex login` in a terminal.',
  'claude-code': 'Not signed in. Run `claude` in a terminal and sign in.',
}

/** Never rejects. */
export async function readAgentStatus(
  provider: AiCliProvider,
  chosenPath: string,
  emptyFolder: string,
): Promise<AgentCliStatus> {
  const found = await findAgent(provider, chosenPath)
  if (!found) {
    const name = AGENT_NAMES[provider]
    // A path of nothing but spaces counts as not set, so the user reads that the agent is missing
    // and not that the path is wrong.
    const error = chosenPath.trim()
      ? `${name} was not found at the path you set. Choose it again, or reset the path.`
      : `${name} is not installed.`
    return { provider, installed: false, signedIn: false, error }
  }
  const { path } = found
  const agent = { path, emptyFolder }
  // Both questions run side by side, so the wait is that of the slower one. A missing version only
  // leaves out its field, while a missing account answer makes the agent unreachable.
  const [version, answer] = await Promise.all([
    readVersion(agent),
    provider === 'codex' ? askCodexAccount(agent) : askClaudeCodeAccount(agent),
  ])
  const installed = { provider, installed: true, path, ...(version && { version }) } as const
  // Has to come before the sign-in is read: silence does not mean signed out, and advice to sign
  // in would mislead someone whose program is broken or too old.
  if ('silence' in answer) {
    const error = describeSilence(provider, answer.silence)
    return { ...installed, signedIn: false, unreachable: true, error }
  }
  return { ...installed, ...answer, ...(!answer.signedIn && { error: SIGN_IN_FIRST[provider] }) }
}

type AccountAnswer = SignIn | { readonly silence: string } // `silence` is why the agent did not answer

async function askCodexAccount(agent: AgentPlace): Promise<AccountAnswer> {
  try {
    // The answer is interpreted within the question, and the `await` on the return keeps a
    // rejection inside this `try`. Either failure becomes a `silence`.
    const ask = async (codex: CodexServer) => codexSignIn(await codex.ask('account/read', {}))
    return await askCodex({ ...agent, ask })
  } catch (error) {
    return { silence: errorText(error) }
  }
}

async function askClaudeCodeAccount(agent: AgentPlace): Promise<AccountAnswer> {
  const result = await runAgentCommand(agent, ['auth', 'status'], AUTH_TIMEOUT_MS)
  // When nobody is signed in, the command fails too, but still prints its answer.
  const status = parseLine(result.stdout)
  // An answer that can be read wins over the exit code. Without one, a command that succeeded
  // printed something unusable, and a failed one gives its own reason.
  if (status) return claudeCodeSignIn(status)
  return { silence: result.ok ? 'its answer makes no sense' : commandFailure(result) }
}
