import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Logger } from './logger'

let folder: string
const read = (name: string) => readFileSync(join(folder, 'logs', name), 'utf8')

/** With as much as one file takes: the next line begins a new one. */
function fillLog(logger: Logger): void {
  const path = join(folder, 'logs', 'main.log')
  while (statSync(path).size <= 5 * 1_024 * 1_024) logger.info('x'.repeat(9_000))
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ketrel-log-'))
  vi.resetModules()
  for (const level of ['info', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {})
  }
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

test('a line has its local time, its level and its values, and no secret in any of them', async () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 4, 5, 6, 7, 89) })
  try {
    const { initLogger } = await import('./logger')
    const cause = new Error("near PASSWORD 'hunter2'")
    const error = new Error('Key (mail)=(bob@home) already exists.', { cause })
    const logger = initLogger(folder)
    logger.warn('[ketrel] failed:', 7, error, { password: 'hunter2' }, 'http://me:hunter2@host')
    initLogger('/elsewhere').info('still here')

    expect(read('main.log')).toMatch(
      /^\[2026-03-04 05:06:07\.089] \[info] \[ketrel] logger initialized at .+main\.log\n/,
    )
    expect(read('main.log')).toContain(
      '\n[2026-03-04 05:06:07.089] [warn] [ketrel] failed: 7 Error: Key (mail)=(***) already exists.\n',
    )
    expect(read('main.log')).toMatch(/\[info] still here\n$/)
    const written = read('main.log') + vi.mocked(console.warn).mock.calls.join()
    for (const text of [written, error.message, error.stack, cause.stack]) {
      expect(text).not.toMatch(/hunter2|bob@home/)
    }
  } finally {
    vi.useRealTimers()
  }
})

test('of a text of megabytes the beginning is logged, without its secrets', async () => {
  const { initLogger } = await import('./logger')
  const message = `Failing row contains (hunter2, ${'hunter2 '.repeat(500_000)}).`
  const error = new Error(message)
  initLogger(folder).error(message, error, [`the first of ${'many '.repeat(500_000)}`])
  expect(read('main.log')).toContain('Failing row contains (***)')
  expect(read('main.log')).toContain('the first of many')
  expect(read('main.log')).not.toContain('hunter2')
  expect(read('main.log').length).toBeLessThan(50_000)
})

test('only its owner reads the log, also one that an earlier version made', async () => {
  mkdirSync(join(folder, 'logs'))
  writeFileSync(join(folder, 'logs', 'main.log'), 'earlier\n', { mode: 0o644 })
  const { initLogger } = await import('./logger')
  const logger = initLogger(folder)
  fillLog(logger)
  logger.info('in a new file')
  for (const name of ['main.log', 'main.old.log']) {
    expect(statSync(join(folder, 'logs', name)).mode & 0o777).toBe(0o600)
  }
})

test('one earlier file is kept, and a log that cannot be written stops nobody', async () => {
  const { initLogger } = await import('./logger')
  const logger = initLogger(folder)
  fillLog(logger)
  logger.info('after')
  expect(read('main.old.log')).toContain('xxx')
  expect(read('main.log')).toMatch(/^\[.{23}] \[info] after\n$/)

  rmSync(join(folder, 'logs'), { recursive: true })
  writeFileSync(join(folder, 'logs'), '')
  logger.info('nowhere to write')
  expect(console.info).toHaveBeenLastCalledWith(expect.stringContaining('nowhere to write'))
})
