/*
 * Checks the text that describeAgentStatus gives for each kind of answer.
 */
import { expect, test } from 'vitest'
import type { AgentCliStatus } from '../../../shared/ai/cli-agents'
import { describeAgentStatus } from './agent-status'

/**
 * The base that each case overrides in part, so a row names only what differs from an agent that
 * is ready.
 */
const ready = { provider: 'codex', installed: true, signedIn: true } as const

test.each<[Partial<AgentCliStatus>, string]>([
  [{ plan: 'Plus' }, 'Signed in · Plus'],
  [{ installed: false, signedIn: false }, 'Codex is not installed'],
  [{ signedIn: false }, 'Not signed in: run `codex login` in a terminal'],
  [{ signedIn: false, unreachable: true, error: 'It hangs.' }, 'It hangs.'], // it may be signed in
])('%o: %s', (status, text) => {
  expect(describeAgentStatus({ ...ready, ...status }).text).toBe(text)
})
