// The sentence for a coding agent that ended without its answer: what happened, and what to do about it.

import { AGENT_NAMES, type AiCliProvider } from '../../../shared/ai/cli-agents'
import type { AgentEnd } from './process/agent-process'
import { failureReason } from './process/failure-reason'

const REFUSED_ARGUMENT =
  /unknown (?:option|command|feature flag)|unexpected argument|unrecognized subcommand/i
const REFUSED_QUESTION = /unknown (?:variant|method)\W+(?:account|model)\//i

export function notInstalled(provider: AiCliProvider): string {
  return `${AGENT_NAMES[provider]} is not installed. Install it, sign in, and try again (Settings, AI).`
}

export function wroteTooMuch(provider: AiCliProvider): string {
  return `${AGENT_NAMES[provider]} wrote too much and was stopped. Ask again, or ask for less.`
}

export function describeAgentEnd(provider: AiCliProvider, end: AgentEnd, hasText: boolean): string {
  const name = AGENT_NAMES[provider]
  if (end.startError === 'ENOENT') return notInstalled(provider)
  if (end.startError)
    return `Could not start ${name} (${end.startError}). Check its path in Settings, AI.`
  if (end.timedOut) return `${name} took too long and was stopped. Ask again, or ask for less.`
  if (hasText) return `${name} stopped before it finished its answer. Ask again.`
  if (REFUSED_ARGUMENT.test(end.errorTail)) return tooOld(provider)
  return `${name} gave no answer (${failureReason(end)}). ${askInTerminal(provider)}`
}

/** The sentence for a coding agent that did not answer a question about itself, such as which models it has. */
export function describeSilence(provider: AiCliProvider, reason: string): string {
  if (REFUSED_ARGUMENT.test(reason) || REFUSED_QUESTION.test(reason)) return tooOld(provider)
  const why = reason.replace(/\.$/, '')
  return `${AGENT_NAMES[provider]} did not answer: ${why}. ${askInTerminal(provider)}`
}

function tooOld(provider: AiCliProvider): string {
  return `The installed ${AGENT_NAMES[provider]} is too old for Ketrel. Update it and try again.`
}

function askInTerminal(provider: AiCliProvider): string {
  const command = provider === 'codex' ? 'codex' : 'claude'
  return `Run \`${command}\` in a terminal to see what it needs.`
}
