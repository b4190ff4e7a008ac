import { expect, test } from 'vitest'
import type { WorkerRequestKind } from '../shared/protocol/worker-request'
import { RequestScheduler } from './request-scheduler'

/** A scheduler that keeps a record of what started, with handlers that end when told to. */
function scheduled() {
  const scheduler = new RequestScheduler()
  const started: string[] = []
  const end: Record<string, (error?: Error) => void> = {}
  const run = (kind: WorkerRequestKind, name: string = kind) => {
    const outcome = scheduler.run(kind, () => {
      started.push(name)
      return new Promise<string>((resolve, reject) => {
        end[name] = (error) => (error ? reject(error) : resolve(name))
      })
    })
    outcome.catch(() => {})
    return outcome
  }
  return { run, started, end, settle: () => new Promise((resolve) => setImmediate(resolve)) }
}

test('one request at a time on each session, and a failure holds up nobody', async () => {
  const { run, started, end, settle } = scheduled()
  const first = run('query', 'first')
  const second = run('commitTxn', 'second')
  void run('sidebandQuery', 'side')
  void run('introspect')
  void run('cancel')
  await settle()
  expect(started.sort()).toEqual(['cancel', 'first', 'introspect', 'side'])

  end.first!(new Error('syntax error'))
  await expect(first).rejects.toThrow('syntax error')
  await settle()
  end.second!()
  await expect(second).resolves.toBe('second')
})

test('what a connection change overtook is never run on the new session', async () => {
  const { run, started, end, settle } = scheduled()
  void run('query', 'running')
  const waiting = run('query', 'waiting')
  const aside = run('aiQuery', 'aside')
  await settle()
  const connect = run('connect')
  const later = run('query', 'later')
  void run('cancel')
  await settle()
  expect(started).toEqual(['running', 'aside', 'cancel', 'connect'])

  end.running!()
  await expect(waiting).rejects.toThrow(
    'The connection changed before this started, so it was not run.',
  )
  end.connect!(new Error('no such host'))
  await expect(connect).rejects.toThrow('no such host')
  await settle()
  end.later!()
  await expect(later).resolves.toBe('later')
  end.aside!()
  await expect(aside).resolves.toBe('aside')
})

test('a new statement timeout holds up later requests without making earlier ones stale', async () => {
  const { run, started, end, settle } = scheduled()
  void run('query', 'running')
  const waiting = run('query', 'waiting')
  void run('setStatementTimeout')
  await settle()
  end.running!()
  await settle()
  end.waiting!()
  await expect(waiting).resolves.toBe('waiting')
  void run('query', 'later')
  await settle()
  expect(started).not.toContain('later')
  end.setStatementTimeout!()
  await settle()
  expect(started).toContain('later')
})
