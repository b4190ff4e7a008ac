/*
 * Starts real processes and checks how they are heard, stopped and explained. Most tests go
 * through `start`, which runs a script in Node, gathers its output in the shared `lines` and gives
 * back an agent whose `ended` resolves to a record of the exit. `failureReason` turns that record
 * into the text that the table of failures compares. The last tests cover `runCommand` and the
 * environment that agents receive.
 */
import { tmpdir } from 'node:os'
import { expect, test, vi } from 'vitest'
import { agentEnvironment, codexEnvironment } from './agent-environment'
import { startAgentProcess, type AgentStart } from './agent-process'
import { failureReason } from './failure-reason'
import { runCommand } from './run-command'
import { WorkingTime } from './working-time'

const lines: string[] = []

/**
 * Empties the shared `lines`, so only one agent may be observed at a time. `changed` is spread
 * last and can replace anything, even the arguments that carry `script`.
 */
function start(script: string, changed: Partial<AgentStart> = {}) {
  lines.length = 0
  return startAgentProcess({
    command: process.execPath,
    args: ['-e', script],
    cwd: tmpdir(),
    env: agentEnvironment(),
    onLine: (line) => lines.push(line),
    workingTime: new WorkingTime(60_000),
    ...changed,
  })
}

test('it hears documents, answers lines, and keeps the end of its complaints', async () => {
  const agent = start(`
    process.stdin.once('data', (text) => console.log(text + 'heard'))
    process.stdin.on('end', () => { console.error('x'.repeat(2000) + 'the end'); process.exitCode = 3 })`)
  agent.write({ text: 'hello\n' })
  // The object arrives as one line of JSON with its own newline escaped, and the line break after
  // it sets "heard" apart.
  await vi.waitFor(() => expect(lines).toEqual(['{"text":"hello\\n"}', 'heard']))
  agent.endInput()
  const end = await agent.ended
  // A write after the end must not throw.
  agent.write('nobody reads this')
  expect(end).toMatchObject({ code: 3, timedOut: false, aborted: false })
  // The script complains with 2,000 + 7 characters and a newline, 2,008 in all, of which the last
  // 1,500 are kept.
  expect(end.errorTail).toHaveLength(1500)
  expect(end.errorTail).toMatch(/xthe end\n$/)
})

test('who ignores the polite signal is ended by force, with all that it started', async () => {
  const cancel = new AbortController()
  const agent = start(
    `process.on('SIGTERM', () => {})
     const child = require('child_process').spawn('sleep', ['60'], { stdio: 'inherit' })
     console.log(child.pid)
     setInterval(() => {}, 1000)`,
    { signal: cancel.signal },
  )
  // The printed pid shows that the signal handler is in place and the child runs. An earlier abort
  // could end the script by SIGTERM.
  await vi.waitFor(() => expect(lines).toHaveLength(1))
  cancel.abort()
  await expect(agent.ended).resolves.toMatchObject({ signal: 'SIGKILL', aborted: true })
  // Signal 0 only asks whether the process exists, and ESRCH says that it is gone. The child may
  // vanish slightly later than its parent, hence the wait.
  await vi.waitFor(() => expect(() => process.kill(Number(lines[0]), 0)).toThrow('ESRCH'))
})

test.each<[string, Partial<AgentStart>, string]>([
  ['is missing', { command: '/no/such/program' }, 'the program was not found (ENOENT)'],
  ['cannot be started', { command: tmpdir() }, 'could not start (EACCES)'],
  ['has odd arguments', { args: ['\0'] }, 'could not start (ERR_INVALID_ARG_VALUE)'],
  ['takes too long', { workingTime: new WorkingTime(0) }, 'no answer in time'],
  [
    'refuses a key',
    { args: ['-e', 'console.error("hm\\nBearer abcdefgh123 is wrong\\n"); process.exit(2)'] },
    'exited with code 2: Bearer [redacted] is wrong',
  ],
  [
    'lacks its interpreter',
    { command: '/bin/sh', args: ['-c', 'env nothing; echo bye >&2'] },
    'env: ‘nothing’: No such file or directory',
  ],
])('a program that %s has a reason', async (_, changed, reason) => {
  // The default script never ends by itself, so the case that changes only `workingTime` can
  // finish only through the time limit.
  const end = await start('setInterval(() => {}, 1000)', changed).ended
  // The quotes that `env` prints vary with system and locale, so both sides are reduced to plain
  // ones.
  expect(failureReason(end).replaceAll(/['‘’]/g, "'")).toBe(reason.replaceAll(/['‘’]/g, "'"))
})

test('a short command ends in time, with what it has said so far', async () => {
  const run = (script: string, timeoutMs = 10_000) =>
    runCommand({ command: '/bin/sh', args: ['-c', script], env: process.env, timeoutMs })
  // The background `sleep` keeps the output pipe open for a minute, so the result must not wait
  // for the pipe to close.
  await expect(run('echo 1.2.3; sleep 60 &')).resolves.toMatchObject({
    ok: true,
    stdout: '1.2.3\n',
  })
  await expect(run('echo hm; sleep 60', 300)).resolves.toMatchObject({
    ok: false,
    stdout: 'hm\n',
    timedOut: true,
  })
  // `yes` prints without end, so what is kept must stay within 256 KiB.
  const endless = await run('yes')
  expect(endless).toMatchObject({ ok: false, timedOut: true })
  expect(endless.stdout.length).toBeLessThanOrEqual(256 * 1024)
})

test('agents see nothing that is ours', () => {
  vi.stubEnv('KETREL_USER_DATA', '/data')
  expect(agentEnvironment()).not.toHaveProperty('KETREL_USER_DATA')
  // Only inherited names are filtered: a KETREL_ variable that the caller passes on purpose gets
  // through.
  expect(codexEnvironment({ KETREL_CHAT_MCP_TOKEN: 't' })).toMatchObject({
    PATH: process.env.PATH,
    KETREL_CHAT_MCP_TOKEN: 't',
    CODEX_INTERNAL_ORIGINATOR_OVERRIDE: 'Ketrel',
  })
  // A value from the user's environment goes before our own.
  vi.stubEnv('CODEX_INTERNAL_ORIGINATOR_OVERRIDE', 'mine')
  expect(codexEnvironment()).toMatchObject({ CODEX_INTERNAL_ORIGINATOR_OVERRIDE: 'mine' })
})
