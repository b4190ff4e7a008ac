import { fork, type ChildProcess } from 'node:child_process'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { HelperProcess } from '../../desktop/desktop-shell'
import { helperOf, startHelper } from '../../desktop/system/helper-process'
import type { WorkerRequestInput } from '../../shared/protocol/worker-request'
import { WorkerSupervisor, type SupervisorOptions } from './worker-supervisor'

const script = new URL('../../../tests/support/scripted-worker.mjs', import.meta.url).pathname

describe('with a real process', () => {
  let supervisor: WorkerSupervisor
  const crashed = vi.fn()

  async function start(options?: Partial<SupervisorOptions>) {
    crashed.mockClear()
    supervisor = new WorkerSupervisor((entry) => startHelper(entry, 'scripted'), options)
    supervisor.setCrashHandler(crashed)
    await supervisor.start(script)
  }

  afterEach(() => supervisor.stop())

  test('a dead worker answers what was pending and is replaced', async () => {
    await start()
    const hanging = supervisor.request(query('hang'))
    const deadly = supervisor.request(query('die'))
    const lost = { kind: 'error', message: 'worker exited unexpectedly (code 3)' }
    await expect(hanging).resolves.toMatchObject(lost)
    await expect(deadly).resolves.toMatchObject(lost)
    expect(crashed).toHaveBeenCalledOnce()
    await expect(supervisor.request(query('SELECT 1'))).resolves.toMatchObject({
      message: 'worker not available (crashed or not started)',
    })
    await expect.poll(() => answerTo('SELECT 1')).toBe('queryResult')
  })

  test('a worker that answers no pings is replaced', async () => {
    await start({ watchdogIntervalMs: 50, watchdogPingTimeoutMs: 1_000, watchdogMaxMisses: 2 })
    const before = await workerPid()
    await supervisor.request(query('stop answering pings'))
    await expect(supervisor.request(query('hang'))).resolves.toMatchObject({
      message: 'worker exited unexpectedly (code null)',
    })
    await expect.poll(() => answerTo('SELECT 1')).toBe('queryResult')
    expect(await workerPid()).not.toBe(before)
    expect(crashed).toHaveBeenCalledOnce()
  })

  test('a worker that nothing ends is left behind when the user connects elsewhere', async () => {
    const held: ChildProcess[] = []
    supervisor = new WorkerSupervisor((entry) => {
      const child = fork(entry, { serialization: 'advanced' })
      // A drive that went silent holds it, so that no signal arrives.
      if (held.push(child) === 1) vi.spyOn(child, 'kill').mockReturnValue(true)
      return helperOf(child)
    })
    await supervisor.start(script)
    await supervisor.request(query('stop answering pings'))
    const answer = supervisor.request({ kind: 'connect', id: 'c', config: {} as never })
    await expect(answer).resolves.toMatchObject({
      message: expect.stringContaining('does not answer'),
    })
    await expect.poll(() => answerTo('SELECT 1')).toBe('queryResult')
    expect(held).toHaveLength(2)
  })

  test('an answer that cannot be read fails its request', async () => {
    await start()
    await expect(supervisor.request(query('answer nonsense'))).resolves.toMatchObject({
      kind: 'error',
      message: expect.stringContaining('result.columns'),
    })
  })

  test('a stopped worker stays away', async () => {
    await start()
    const hanging = supervisor.request(query('hang'))
    supervisor.stop()
    await expect(hanging).resolves.toMatchObject({ message: 'worker stopped' })
    await new Promise((resolve) => setTimeout(resolve, 400)) // longer than the first restart takes
    expect(await answerTo('SELECT 1')).toBe('error')
    expect(crashed).not.toHaveBeenCalled()
  })

  async function answerTo(sql: string) {
    return (await supervisor.request(query(sql))).kind
  }

  async function workerPid() {
    const answer = await supervisor.request(query('SELECT 1'))
    return answer.kind === 'queryResult' && Array.isArray(answer.result.rows)
      ? answer.result.rows[0]?.[0]
      : undefined
  }
})

describe('over hours', () => {
  let workers: FakeWorker[]
  let supervisor: WorkerSupervisor

  beforeEach(() => {
    vi.useFakeTimers()
    workers = []
    supervisor = new WorkerSupervisor(() => {
      const worker = new FakeWorker()
      workers.push(worker)
      return worker
    })
  })
  afterEach(() => {
    supervisor.stop()
    vi.useRealTimers()
  })

  async function start() {
    const started = supervisor.start(script)
    workers.at(-1)?.say({ kind: 'ready', id: 'boot' })
    await started
  }

  test('a worker that keeps dying is restarted ever more slowly, until it stays up', async () => {
    await start()
    const waits: number[] = []
    for (let death = 0; death < 8; death++) {
      const count = workers.length
      workers.at(-1)?.exit(1)
      let waited = 0
      while (workers.length === count) {
        await vi.advanceTimersByTimeAsync(250)
        waited += 250
      }
      waits.push(waited)
      workers.at(-1)?.say({ kind: 'ready', id: 'boot' })
      if (death === 6) await vi.advanceTimersByTimeAsync(5_000)
    }
    expect(waits).toEqual([250, 500, 1_000, 2_000, 4_000, 8_000, 10_000, 250])
  })

  test('a request past its deadline is given up and cancelled', async () => {
    await start()
    const answer = supervisor.request({ kind: 'aiQuery', id: 'a', sql: 'SELECT 1' })
    await vi.advanceTimersByTimeAsync(119_999)
    expect(workers[0]?.received('cancelAux')).toBeUndefined()
    await vi.advanceTimersByTimeAsync(1)
    await expect(answer).resolves.toMatchObject({
      message: 'The database did not answer within 120 s.',
      unanswered: true,
    })
    expect(workers[0]?.received('cancelAux')).toMatchObject({ id: 'timeout-cancel-a' })
  })

  test.each([
    ['never comes back', undefined, 1],
    ['answers late', { kind: 'connected', id: 'c', serverVersion: '18' }, 0],
  ])('a connect that %s', async (_name, lateAnswer, recycled) => {
    await start()
    const worker = workers[0]
    void supervisor.request({ kind: 'connect', id: 'c', config: {} as never })
    await vi.advanceTimersByTimeAsync(65_000)
    if (lateAnswer) worker?.say(lateAnswer)
    await vi.advanceTimersByTimeAsync(50_000)
    expect(worker?.kill).toHaveBeenCalledTimes(recycled)
  })

  test('the 129th request is refused, and nothing is sent', async () => {
    await start()
    for (let count = 0; count < 128; count++) void supervisor.request(query(`hang ${count}`))
    await expect(supervisor.request(query('too many'))).resolves.toMatchObject({
      message: 'worker request queue full (max 128)',
    })
    expect(workers[0]?.sent).toHaveLength(128)
  })

  test('a worker that never gets ready fails the start', async () => {
    const started = supervisor.start(script)
    const failed = expect(started).rejects.toThrow('worker ready timeout')
    await vi.advanceTimersByTimeAsync(15_000)
    await failed
    expect(workers[0]?.kill).toHaveBeenCalledOnce()
  })
})

class FakeWorker implements HelperProcess {
  readonly sent: WorkerRequestInput[] = []
  readonly kill = vi.fn()
  say: (message: unknown) => void = () => {}
  exit: (code: number) => void = () => {}

  send(message: unknown) {
    const request = message as WorkerRequestInput
    this.sent.push(request)
    if (request.kind !== 'ping') return
    queueMicrotask(() => this.say({ kind: 'ping', id: request.id, echo: '', timestamp: 0 }))
  }
  onMessage(listener: (message: unknown) => void) {
    this.say = listener
  }
  onOutput() {}
  onExit(listener: (code: number | undefined) => void) {
    this.exit = listener
  }
  received(kind: string) {
    return this.sent.find((request) => request.kind === kind)
  }
}

let queries = 0
function query(sql: string): WorkerRequestInput {
  return { kind: 'query', id: `q${++queries}`, sql }
}
