// What is the plan of an account called, as its owner knows it?

import type { AiCliProvider } from '../../../../shared/ai/cli-agents'

/**
 * The keys are in lower case and keep their underscores, because planLabel looks a plan up before
 * it splits the words. A new key in capitals would never be found.
 */
const CODEX_PLANS: ReadonlyMap<string, string> = new Map([
  ['free', 'ChatGPT Free Subscription'],
  ['go', 'ChatGPT Go Subscription'],
  ['plus', 'ChatGPT Plus Subscription'],
  ['pro', 'ChatGPT Pro 20x Subscription'],
  ['prolite', 'ChatGPT Pro 5x Subscription'],
  ['promax', 'ChatGPT Pro Max Subscription'],
  ['team', 'ChatGPT Team Subscription'],
  ['self_serve_business_prolite', 'ChatGPT Business Subscription'],
  ['self_serve_business_usage_based', 'ChatGPT Business Subscription'],
  ['business', 'ChatGPT Business Subscription'],
  ['ent26', 'ChatGPT Enterprise Subscription'],
  ['enterprise_cbp_automation', 'ChatGPT Enterprise Subscription'],
  ['enterprise_cbp_usage_based', 'ChatGPT Enterprise Subscription'],
  ['enterprise', 'ChatGPT Enterprise Subscription'],
  ['edu', 'ChatGPT Edu Subscription'],
  ['edu_plus', 'ChatGPT Edu Subscription'],
  ['edu_pro', 'ChatGPT Edu Subscription'],
  ['unknown', 'ChatGPT Subscription'],
])

export function planLabel(provider: AiCliProvider, plan: string): string {
  const key = plan.trim().toLowerCase()
  // Makes a readable name for a plan that is not in the table: `team_new` becomes `team new` and
  // then `Team New`. Only the first character of each word is raised.
  const words = key.replace(/[_-]+/g, ' ').replace(/(?<!\S)\S/g, (first) => first.toUpperCase())
  // Claude plans have no table, so `max` gives `Claude Max`. With an empty plan the trim leaves
  // just `Claude`.
  if (provider === 'claude-code') return `Claude ${words}`.trim()
  return CODEX_PLANS.get(key) ?? `ChatGPT ${words}`.trim()
}
