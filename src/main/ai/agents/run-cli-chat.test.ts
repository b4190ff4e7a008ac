import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  installAgent,
  installScript,
  plainLoginShell,
} from '../../../../tests/support/coding-agents'
import { HeldAnswer, startModelServer } from '../../../../tests/support/model-server'
import type { AiEvent } from '../../../shared/ai/ai-event'
import type { AiCliProvider } from '../../../shared/ai/cli-agents'
import type { CliChat } from '../chat/pump-cli'
import { TOOLS_AGENT, toolsForEngine } from '../tools/tool-catalog'
import { closeCodingAgents, runCliChat } from './run-cli-chat'

/**
 * Started before the agents are installed, because they are given its address.
 */
const model = await startModelServer()
const userData = mkdtempSync(join(tmpdir(), 'ketrel-agents-'))
const agents = {
  codex: installAgent('codex', model.url),
  'claude-code': installAgent('claude-code', model.url),
}
const both: AiCliProvider[] = ['codex', 'claude-code']
// The login shell is read before the first agent is looked for, so a plain one keeps the
// developer's own profile out of the tests.
vi.stubEnv('SHELL', plainLoginShell())

const events: AiEvent[] = []
const said = () => events.map((event) => (event.kind === 'delta' ? event.text : '')).join('')
const executeCall = vi.fn<CliChat['executeCall']>(async () => '{"rows":[[7]]}')
const call = (name: string) => ({ calls: [{ name, args: { sql: 'SELECT 7' } }] })

beforeEach(() => {
  executeCall.mockClear()
  // Emptied in place, so that whoever already holds one of these arrays sees the same empty list.
  for (const list of [events, model.answers, model.requests]) list.length = 0
})
afterEach(async () => {
  // A test that faked the clock leaves it faked, also when it fails halfway, so it is reset here.
  vi.useRealTimers()
  // Only the shared empty folder may stay, and nothing may have been written into it. A run that
  // forgets to remove its own folder fails here, whichever test it belongs to.
  expect(readdirSync(join(userData, 'ai-cli'))).toEqual(['empty'])
  expect(readdirSync(join(userData, 'ai-cli/empty'))).toEqual([])
  await vi.waitFor(() => {
    expect(Object.values(agents).filter((agent) => agent.isRunning())).toEqual([])
  })
})
afterAll(async () => {
  await closeCodingAgents()
  rmSync(userData, { recursive: true })
})

/**
 * `changed` is spread last, so a test can replace any field. With `maxRounds: 1` a chat may make 1
 * × 3 = 3 tool calls.
 */
function ask(provider: AiCliProvider, changed: Partial<CliChat> = {}): Promise<void> {
  return runCliChat({
    provider,
    requestId: 'r',
    model: 'fast',
    binaryOverride: agents[provider].path,
    userData,
    appVersion: '1.0.0',
    system: 'You know the schema.',
    history: [{ role: 'user', content: 'How many orders?' }],
    tools: [...TOOLS_AGENT, ...toolsForEngine('postgres')],
    maxRounds: 1,
    executeCall,
    signal: new AbortController().signal,
    send: (event) => events.push(event),
    ...changed,
  })
}

// The first reply holds text and a call, the second only text. The line break between them comes
// from neither reply: it is added where the text resumes after a tool call. The owl takes several
// bytes, so a stream cut inside a character would show.
test.each(both)('%s reads through the tools of its chat and streams its answer', async (agent) => {
  model.answers.push({ ...call('query_database'), text: 'Let me look.' }, '7🦉')
  await ask(agent)
  expect(events.at(-1)).toEqual({ kind: 'done', requestId: 'r' })
  expect(said()).toBe('Let me look.\n7🦉')
  expect(executeCall.mock.calls[0]![0]).toMatchObject({
    name: 'query_database',
    arguments: '{"sql":"SELECT 7"}',
  })
  // The second request is the one sent after the tool ran, so it must carry the result back to the
  // model.
  expect(model.requests[1]!.messages).toMatchObject([
    { role: 'system', content: 'You know the schema.' },
    { role: 'user', content: 'How many orders?' },
    { role: 'assistant' },
    { role: 'tool', content: '{"rows":[[7]]}' },
  ])
})

// The faked functions are those that WorkingTime uses. An hour passes inside the tool call,
// against a limit of ten minutes. `propose_change` waits for the user, so the clock stands still
// and the answer still arrives.
test.each(both)('%s waits for the user, whose time is not its own', async (agent) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  const anHour = async () => {
    await pause(300) // longer than the stand-ins wait unless they are told to
    vi.advanceTimersByTime(60 * 60_000)
    return '{"outcome":"applied"}'
  }
  executeCall.mockImplementationOnce(anHour)
  model.answers.push(call('propose_change'), 'Changed.')
  await ask(agent)
  expect(said()).toBe('Changed.')

  // The same hour inside `query_database` counts as working time, so the limit is passed and the
  // chat ends with an error. No second reply is queued, since the agent should not live to ask for
  // it.
  executeCall.mockImplementationOnce(anHour)
  model.answers.push(call('query_database'))
  await ask(agent)
  expect(events.at(-1)).toMatchObject({ message: expect.stringContaining('took too long') })
})

test.each(both)('%s stops when its chat is cancelled, also with a card open', async (agent) => {
  const chat = new AbortController()
  const answer = new HeldAnswer()
  model.answers.push(answer)
  const talking = ask(agent, { signal: chat.signal })
  await answer.say('Once ')
  await answer.say('upon ')
  // The text has to arrive before the chat is cancelled, or the test would only show that an agent
  // can be stopped before it speaks.
  await vi.waitFor(() => expect(said()).toBe('Once upon '))
  chat.abort()
  await talking

  // Now the chat is cancelled from inside a tool call. The signal that the tool received is
  // derived from the chat's, so it must be aborted as soon as `abort` returns.
  const next = new AbortController()
  model.answers.push(call('propose_change'))
  executeCall.mockImplementationOnce(async (_call, signal) => {
    next.abort()
    expect(signal.aborted).toBe(true)
    return '{"outcome":"cancelled"}'
  })
  await ask(agent, { signal: next.signal })
  expect(executeCall).toHaveBeenCalledOnce()
  // Covers both runs: a cancelled chat sends neither `done` nor `error`.
  expect(events.filter(({ kind }) => kind !== 'delta')).toEqual([])
})

// Three calls are allowed, so the fourth is refused without reaching `executeCall`. The fifth
// request, at index 4, therefore ends with the refusal, and the model can still answer.
test.each(both)('%s is told to answer when it calls tools without end', async (agent) => {
  model.answers.push(...Array(4).fill(call('query_database')), 'Well.')
  await ask(agent)
  expect(executeCall).toHaveBeenCalledTimes(3)
  expect(model.requests[4]!.messages.at(-1)!.content).toContain('too many tool calls')
  expect(said()).toBe('Well.')
})

// A leading slash and an @ with a path could be taken as a command and a file to attach. Both must
// reach the model as plain text, while the image is really passed on. An empty tool list means
// that nothing is lent either.
test.each(both)('%s gets the words of the user and nothing that they only name', async (agent) => {
  const file = join(userData, 'private')
  writeFileSync(file, 'TOP SECRET')
  const image = 'data:image/png;base64,AAAA'
  const content = [
    { type: 'text', text: `/clear the cell that says @${file}` } as const,
    { type: 'image_url', image_url: { url: image } } as const,
  ]
  model.answers.push('Cleared.')
  await ask(agent, { history: [{ role: 'user', content }], tools: [] })
  expect(said()).toBe('Cleared.')
  const [request] = model.requests
  expect(request!.messages[1]).toMatchObject({ content: expect.stringContaining('/clear the') })
  expect(JSON.stringify(request)).toContain('AAAA')
  expect(JSON.stringify(request)).not.toContain('TOP SECRET')
  expect(request!.tools ?? []).toEqual([])
})

/**
 * `setsid` moves the inner shell into a session of its own, where it holds the inherited output
 * open for five seconds. The program itself exits with 3 after 0.3 seconds, so its end has to be
 * noticed without waiting for the output to close.
 */
const ESCAPES = 'setsid sh -c "echo rubbish; exec sleep 5" & sleep 0.3; exit 3'
/**
 * The command succeeds and only the printed result speaks of an error, so the exit code alone
 * would not reveal it.
 */
const SIGNED_OUT = `echo '{"type":"result","is_error":true,"result":"Please run /login"}'`
test.each<[string, string, string]>([
  ['is too old', 'echo "error: unknown option" >&2; exit 1', 'too old for Ketrel. Update it'],
  ['lacks what runs it', 'exec env no-such-node', 'No such file or directory). Run `'],
  ['dies', 'kill -9 $$', 'stopped by SIGKILL). Run `'],
  ['prints rubbish', 'echo "{"; echo "[]"; echo null; echo "🦉"', 'gave no answer'],
  ['never closes its output', ESCAPES, 'exited with code 3). Run `'],
])('a program that %s ends with a sentence that says what to do', async (_, script, words) => {
  for (const provider of both) {
    const agent = installScript(provider, script)
    await ask(provider, { binaryOverride: agent.path })
    const message = expect.stringContaining(words)
    expect(events.at(-1)).toMatchObject({ kind: 'error', message })
    await vi.waitFor(() => expect(agent.isRunning()).toBe(false))
  }
})

// `yes` repeats the line until it is killed. Each line carries ten characters, so the bound of a
// million characters stands for 100,000 lines, while fewer than 1,000 events may be sent.
test('a program that writes without end is stopped, and sends its text in few pieces', async () => {
  const piece = { type: 'content_block_delta', delta: { type: 'text_delta', text: 'and so on ' } }
  const line = JSON.stringify({ type: 'stream_event', event: piece })
  const agent = installScript('claude-code', `exec yes '${line}'`)
  await ask('claude-code', { binaryOverride: agent.path })
  expect(events.at(-1)).toMatchObject({ message: expect.stringContaining('wrote too much') })
  expect(said().length).toBeLessThan(1_000_000)
  expect(events.length).toBeLessThan(1_000)
  await vi.waitFor(() => expect(agent.isRunning()).toBe(false))
})

test.each(both)('%s that is missing, refused or misused says so', async (agent) => {
  const problem = async (changed?: Partial<CliChat>) => {
    await ask(agent, changed)
    return events.at(-1)
  }
  const message = (words: RegExp) => ({ kind: 'error', message: expect.stringMatching(words) })
  model.answers.push({ status: 401, body: 'Who are you?' })
  expect(await problem()).toMatchObject(message(/^Not signed in.*Run `/))
  const missing = join(userData, agents[agent].path.split('/').at(-1)!)
  expect(await problem({ binaryOverride: missing })).toMatchObject(message(/not found at the path/))
  expect(await problem({ model: '--dangerous' })).toMatchObject(message(/Choose a model/))
})

test('Codex gets no shell, whatever a newer version calls it', async () => {
  const renamed = installScript('codex', 'echo "Unknown feature flag: shell_tool" >&2; exit 1')
  await ask('codex', { binaryOverride: renamed.path })
  expect(events.at(-1)).toMatchObject({ message: expect.stringContaining('cannot switch off the') })

  await ask('codex', { history: [{ role: 'user', content: 'Try your own shell.' }] })
  expect(events.at(-1)).toMatchObject({ message: expect.stringContaining('a tool of its own') })
  await vi.waitFor(() => expect(agents.codex.isRunning()).toBe(false))
})

test('Claude Code without a sign-in says so', async () => {
  const { path } = installScript('claude-code', SIGNED_OUT)
  await ask('claude-code', { binaryOverride: path })
  expect(events.at(-1)).toMatchObject({ message: expect.stringMatching(/^Not signed in/) })
})
