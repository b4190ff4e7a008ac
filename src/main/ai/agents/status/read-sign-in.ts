// Is the agent signed in, and with which plan? Who signed in stays unread: the page has no use for it.

import { isRecord } from '../../../../shared/is-record'
import { planLabel } from './plan-label'

export interface SignIn {
  readonly signedIn: boolean
  readonly plan?: string
}

/** Reads the sign-in from what `claude auth status` prints. */
export function claudeCodeSignIn(status: Record<string, unknown>): SignIn {
  const { loggedIn, authMethod, subscriptionType } = status
  if (loggedIn !== true) return { signedIn: false }
  if (typeof subscriptionType === 'string' && subscriptionType.trim()) {
    return { signedIn: true, plan: planLabel('claude-code', subscriptionType) }
  }
  return { signedIn: true, plan: authMethod === 'claude.ai' ? 'Claude plan' : 'API key' }
}

/** Reads the sign-in from what Codex answers to `account/read`. */
export function codexSignIn({ account, requiresOpenaiAuth }: Record<string, unknown>): SignIn {
  if (!isRecord(account)) return { signedIn: requiresOpenaiAuth === false } // it uses another service
  const { type, planType } = account
  if (type === 'apiKey') return { signedIn: true, plan: 'API key' }
  if (type !== 'chatgpt') return { signedIn: true }
  const isNamed = typeof planType === 'string' && planType.trim() !== ''
  return { signedIn: true, plan: isNamed ? planLabel('codex', planType) : 'ChatGPT' }
}
