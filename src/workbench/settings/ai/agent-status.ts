// Is a coding agent ready to answer, and what must the user do if it is not?

import { useCallback, useEffect, useRef, useState } from 'react'
import { AGENT_NAMES, type AgentCliStatus, type AiCliProvider } from '../../../shared/ai/cli-agents'
import { errorText } from '../../../shared/errors/error-text'
import { ipc } from '../../base/ipc'
import type { DotTone } from '../../ui/dot'

/**
 * The command that the user is told to run in a terminal, by provider.
 */
const SIGN_IN: Record<AiCliProvider, string> = { codex: 'codex login', 'claude-code': 'claude' }

/**
 * The order of the tests matters: a missing program comes before one that did not answer, and that
 * before a missing sign-in. An unreachable agent has `signedIn: false` as well, and would
 * otherwise be reported as signed out.
 */
export function describeAgentStatus(status: AgentCliStatus | undefined): {
  readonly tone: DotTone
  readonly text: string
} {
  if (!status) return { tone: 'neutral', text: 'Checking...' }
  const { provider, installed, unreachable, signedIn, error, plan } = status
  const name = AGENT_NAMES[provider]
  const problem = (text: string) => ({ tone: 'warning', text }) as const
  if (!installed) return problem(error ?? `${name} is not installed`)
  if (unreachable) return problem(error ?? `${name} did not answer`)
  if (!signedIn) return problem(`Not signed in: run \`${SIGN_IN[provider]}\` in a terminal`)
  return { tone: 'success', text: plan ? `Signed in · ${plan}` : 'Signed in' }
}

export function useAgentStatus(provider: AiCliProvider) {
  const [status, setStatus] = useState<AgentCliStatus>()
  const [isChecking, setChecking] = useState(true)
  // The number of the latest check. A ref, since a change of it must not draw anything.
  const newestCheck = useRef(0)

  const check = useCallback(async () => {
    const own = ++newestCheck.current
    setChecking(true)
    const answer = await askStatus(provider)
    // A newer check has started meanwhile, for instance after another path was chosen. Its answer
    // counts, and it also ends the checking state.
    if (own !== newestCheck.current) return
    setStatus(answer)
    setChecking(false)
  }, [provider])
  useEffect(() => void check(), [check])

  return { status, isChecking, check }
}

/**
 * Does not reject: a failed call becomes a status with the error as its text, so `check` can
 * always finish.
 */
async function askStatus(provider: AiCliProvider): Promise<AgentCliStatus> {
  try {
    return await ipc.ai.cliStatus({ provider })
  } catch (error) {
    // Whether the agent is installed is not known, so it is not reported as missing.
    const nothing = { provider, installed: true, signedIn: false, unreachable: true }
    return { ...nothing, error: errorText(error) }
  }
}
