import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { atEnd } from '../../../../../tests/support/at-end'
import {
  installAgent,
  installScript,
  plainLoginShell,
  type InstalledAgent,
} from '../../../../../tests/support/coding-agents'
import type { AiCliProvider } from '../../../../shared/ai/cli-agents'
import { closeCodingAgents } from '../run-cli-chat'
import { readAgentStatus } from './agent-status'
import { claudeCodeSignIn, codexSignIn } from './read-sign-in'

const both: AiCliProvider[] = ['codex', 'claude-code']
const folder = mkdtempSync(join(tmpdir(), 'ketrel-status-'))
atEnd(() => rmSync(folder, { recursive: true }))
vi.stubEnv('SHELL', plainLoginShell())
afterEach(() => {
  vi.useRealTimers()
  expect(readdirSync(folder)).toEqual([])
})

const standIns = {
  codex: installAgent('codex', ''),
  'claude-code': installAgent('claude-code', ''),
}

/**
 * The script gets every question put to the agent, the version as well as the account, and may
 * tell them apart by its arguments.
 */
async function statusOf(provider: AiCliProvider, script: string) {
  const agent = installScript(provider, script)
  const status = await readAgentStatus(provider, agent.path, folder)
  await vi.waitFor(() => expect(agent.isRunning()).toBe(false))
  return status
}
const signedInAs = (provider: AiCliProvider, account: object) =>
  statusOf(
    provider,
    `export STAND_IN_ACCOUNT='${JSON.stringify(account)}'; exec '${standIns[provider].path}' "$@"`,
  )

test('an agent that is ready tells its version and plan, and not who signed in', async () => {
  const { path } = standIns.codex
  // The spaces around the chosen path must not matter, and the reported path comes without them.
  const status = await readAgentStatus('codex', ` ${path} `, folder)
  expect(status).toEqual({
    provider: 'codex',
    installed: true,
    version: '0.177.3',
    path,
    signedIn: true,
    plan: 'ChatGPT Pro 20x Subscription',
  })
  // `toEqual` refuses extra fields, so an address or organisation that slipped into the status
  // would fail the test.
  const loggedIn = { loggedIn: true, email: 'ann@example.org', orgName: 'Ann' }
  expect(await signedInAs('claude-code', { ...loggedIn, subscriptionType: 'max' })).toEqual({
    provider: 'claude-code',
    installed: true,
    version: '2.1.290',
    path: expect.any(String),
    signedIn: true,
    plan: 'Claude Max',
  })
})

// The script says that someone is signed in only when it runs in the empty folder. Started
// anywhere else it would print nothing, and the status would not be signed in.
test('the settings of the folder in which Ketrel was started do not answer for an agent', async () => {
  const status = `[ "$PWD" = '${folder}' ] && echo '{"loggedIn":true}'`
  expect(await statusOf('claude-code', status)).toMatchObject({ signedIn: true })
})

// ` Plus` is trimmed and put in lower case before it is looked up. `team_new` is not in the table,
// so its label is made from its words.
test.each([
  [claudeCodeSignIn({ loggedIn: true, authMethod: 'claude.ai' }), 'Claude plan'],
  [claudeCodeSignIn({ loggedIn: true, authMethod: 'api_key', subscriptionType: null }), 'API key'],
  [codexSignIn({ account: { type: 'apiKey' } }), 'API key'],
  [codexSignIn({ account: { type: 'chatgpt', planType: ' Plus' } }), 'ChatGPT Plus Subscription'],
  [codexSignIn({ account: { type: 'chatgpt', planType: 'team_new' } }), 'ChatGPT Team New'],
  [codexSignIn({ account: { type: 'chatgpt' } }), 'ChatGPT'],
  [codexSignIn({ account: null, requiresOpenaiAuth: false }), undefined], // its own service
])('%o has the plan %s', (signIn, plan) => {
  expect(signIn).toEqual({ signedIn: true, ...(plan && { plan }) })
})

test('who is signed out, or has no such program, reads what to do', async () => {
  const signedOut = { installed: true, signedIn: false }
  await expect(signedInAs('codex', {})).resolves.toMatchObject({
    ...signedOut,
    error: expect.stringContaining('Run `codex login` in a terminal'),
  })
  await expect(signedInAs('claude-code', { loggedIn: false })).resolves.toMatchObject({
    ...signedOut,
    error: expect.stringContaining('Run `claude` in a terminal and sign in'),
  })
  await expect(readAgentStatus('codex', join(folder, 'codex'), folder)).resolves.toMatchObject({
    installed: false,
    error: expect.stringContaining('Choose it again'),
  })
})

/**
 * One script serves both agents, so the message holds two wordings of an unknown command.
 */
const REFUSES = `echo "error: unknown command 'auth'; unrecognized subcommand" >&2; exit 2`
const NAMES_ITS_USER = 'echo "The token of ann@example.org has expired" >&2; exit 1'
test.each([
  ['is too old', REFUSES, /too old for Ketrel\. Update it/],
  ['dies', 'kill -9 $$', /did not answer: stopped by SIGKILL\. Run `/],
  ['prints rubbish', 'echo "{"; echo "[]"; echo "🦉"', /did not answer: .*\. Run `/],
  ['names its user', NAMES_ITS_USER, /The token of \[redacted\] has expired\. Run `/],
])('an agent that %s is not called signed out', async (_, script, error) => {
  // A program that fails says nothing about the account, so the status is `unreachable` and gives
  // the reason, rather than advice to sign in.
  for (const provider of both) {
    const status = await statusOf(provider, script)
    expect(status).toMatchObject({ unreachable: true, error: expect.stringMatching(error) })
  }
})

// The script ignores SIGTERM, and so do the sleeps that it starts, so a polite request to stop is
// not enough.
test.each(both)('%s that hangs is given up, and never outlives Ketrel', async (provider) => {
  const hanging = () => installScript(provider, 'trap "" TERM; sleep 60; sleep 60')
  const gone = (agent: InstalledAgent) =>
    vi.waitFor(() => expect(agent.isRunning()).toBe(false), { timeout: 20_000 })
  const last = hanging()
  // Left unawaited so that Ketrel can close in the middle of the question. Such programs are not
  // among the running chats, so closeCodingAgents has to kill them separately.
  const neverAwaited = readAgentStatus(provider, last.path, folder)
  await vi.waitFor(() => expect(last.isRunning()).toBe(true))
  await closeCodingAgents()
  await gone(last)
  await neverAwaited

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  // `setInterval` is not faked, so it ticks in real time and moves the faked clock on by a second
  // every 20 ms. A limit of ten seconds is thus over in about 200 ms.
  const clock = setInterval(() => vi.advanceTimersByTime(1_000), 20)
  const agent = hanging()
  const status = await readAgentStatus(provider, agent.path, folder)
  clearInterval(clock)
  expect(status.error).toContain('no answer in time. Run `')
  vi.useRealTimers()
  await gone(agent)
})
