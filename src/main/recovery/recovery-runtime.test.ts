/*
 * Drives RecoveryRuntime on a real temporary folder, often through several runs on the same data.
 * Starting a run without ending the one before stands for a crash, because the session marker is
 * then still on disk. Tests save journals, end or abandon the run, and read through launchInfo
 * what the next page would get. Only files pass from one run to the next; what a runtime holds in
 * memory is lost with it.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { RecoveryRuntime } from './recovery-runtime'

const DAY_MS = 24 * 60 * 60 * 1_000
let folder: string
let logged: string[]

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ketrel-recovery-'))
  logged = []
})
afterEach(() => rmSync(folder, { recursive: true }))

/** The next run on the same data; one that was not ended has crashed. */
function begin({ updateRestart = false } = {}) {
  const runtime = new RecoveryRuntime(folder, (message) => logged.push(message))
  // The 5 is only recorded as the start time in the marker. The ages of files are measured against
  // the real clock.
  const previous = runtime.start({ version: '3.1.0', pid: 7, now: 5, updateRestart })
  return { runtime, previous }
}

/**
 * Has a tab but no edits, a difference that matters when a window closes without a question. The
 * time of saving decides the order of pending work, not its age.
 */
const journal = (connectionId: string, sql = 'select 1', savedAt = Date.now()) => ({
  v: 1,
  savedAt,
  connectionId,
  txnActive: false,
  edits: [],
  strip: { v: 1, activeIndex: 0, tabs: [{ kind: 'sql', title: 't', sql }] },
})
const files = () => readdirSync(folder, { recursive: true, encoding: 'utf8' }).sort()
const textOf = ({ strip }: { strip: { tabs: Record<string, unknown>[] } }) => strip.tabs[0]?.sql

async function launchInfo(runtime: RecoveryRuntime) {
  const { cause, journals, announce } = await runtime.launchInfo({ hasLog: false })
  return { cause, texts: journals.map(textOf), announce }
}

test('work waits through crashes and clean ends until it is settled', async () => {
  const first = begin()
  expect(first.previous).toEqual({ kind: 'clean' })
  await first.runtime.save(journal('a', 'old', 1))
  await first.runtime.save(journal('a', 'kept'), { durable: true })
  // The mask picks the rights of group and others, which must all be absent, on folders as well as
  // files.
  for (const file of files()) expect(statSync(join(folder, file)).mode & 0o077, file).toBe(0)

  const second = begin()
  expect(second.previous).toEqual({ kind: 'unclean', version: '3.1.0', startedAt: 5 })
  const afterCrash = { cause: 'exit', texts: ['kept'], announce: ['a'] }
  expect(await launchInfo(second.runtime)).toEqual(afterCrash)
  await second.runtime.end()

  const third = begin()
  expect(third.previous).toEqual({ kind: 'clean' })
  // The work still waits, but the second run has already offered it and ended cleanly, so there is
  // nothing to announce.
  expect(await launchInfo(third.runtime)).toEqual({ ...afterCrash, cause: null, announce: [] })
  await third.runtime.save(journal('a', ' ')) // an empty editor does not take its place

  // The third run was not ended, so this start counts as a crash, and work that was offered before
  // is announced again.
  const { runtime } = begin()
  expect(await launchInfo(runtime)).toEqual(afterCrash)
  runtime.resolve('a')
  expect(await launchInfo(runtime)).toEqual({ cause: null, texts: [], announce: [] })
})

test('what the user closed stays closed, what a dead page held does not', async () => {
  const closed = begin().runtime
  await closed.save(journal('a'))
  // With the user's consent and no lost page, this queues a null snapshot, which deletes the live
  // journal.
  closed.windowClosed({ wasAgreed: true, losesWork: false })
  await closed.end()
  expect(files()).toEqual(['clock.json', 'recovery'])
  expect(await closed.save(journal('a'))).toBe(false)

  const { runtime } = begin()
  // Deliberately not awaited: launchInfo has to wait for the writer before it sets the journal
  // aside, or this work would be missed.
  void runtime.save(journal('a', 'on its way'))
  runtime.pageDied()
  const nextPage = { cause: 'renderer', texts: ['on its way'], announce: ['a'] }
  expect(await launchInfo(runtime)).toEqual(nextPage)
  // The launchInfo call above cleared the lost state, and this sets it again. The agreed close
  // then deletes nothing, and the end of the run marks the work as not offered, which is why the
  // next run announces it after a clean exit.
  runtime.pageDied() // before it could show anything
  runtime.windowClosed({ wasAgreed: true, losesWork: false })
  await runtime.end()
  const next = begin()
  expect(next.previous.kind).toBe('clean')
  expect(await launchInfo(next.runtime)).toEqual({ ...nextPage, cause: null })

  void next.runtime.save(journal('b', 'nobody was asked'))
  // Lost work makes the end of the run wait for the pending write and set the journal aside
  // instead of deleting it.
  next.runtime.windowClosed({ wasAgreed: false, losesWork: true })
  await next.runtime.end()
  expect(await launchInfo(begin().runtime)).toMatchObject({
    texts: ['nobody was asked', 'on its way'],
  })
})

test('restored work keeps its old copy until there is a new one', async () => {
  await begin().runtime.save(journal('a'))
  const failed = begin().runtime
  await failed.launchInfo({ hasLog: false })
  // This promise lives in memory only. The run stops before the page writes a journal for the
  // connection, so the old copy must survive.
  failed.resolveOnceWritten('a')

  const { runtime } = begin()
  expect(await launchInfo(runtime)).toMatchObject({ texts: ['select 1'] })
  runtime.resolveOnceWritten('a')
  // A journal of another connection does not settle the restored work; only the one saved next
  // does.
  await runtime.save(journal('b'))
  expect(files().filter((file) => file.includes('pending/'))).toHaveLength(1)
  await runtime.save(journal('a'))
  expect(files().filter((file) => file.includes('pending/'))).toEqual([])

  const last = begin().runtime
  last.resolveOnceWritten('a')
  await last.end() // it was all there, and the user closed it
  // A clean end renames the copy instead of deleting it. The new ending keeps it from being read
  // as pending work.
  expect(files().at(-1)).toMatch(/\.restored$/)
  expect(await launchInfo(begin().runtime)).toMatchObject({ texts: [] })
})

test('damaged and forgotten files hold nothing up', async () => {
  const pending = join(folder, 'recovery/pending')
  mkdirSync(pending, { recursive: true })
  writeFileSync(join(folder, 'session-marker.json'), '{')
  writeFileSync(join(folder, 'recovery/journal.json'), '{"v":1,')
  writeFileSync(join(folder, 'recovery/journal.json.99.tmp'), 'secret')
  writeFileSync(join(pending, 'a.json'), JSON.stringify({ ...journal('a'), v: 2 }))
  utimesSync(join(pending, 'a.json'), 0, 0) // the two weeks begin when it is found
  // The start removes the temporary file and puts the live journal aside. The damaged pending file
  // is renamed only when launchInfo reads the folder.
  const { previous, runtime } = begin()
  expect(previous).toEqual({ kind: 'unclean', version: null, startedAt: null })
  expect(await launchInfo(runtime)).toEqual({ cause: 'exit', texts: [], announce: [] })
  const remains = () => files().filter((file) => /\.(?:corrupt|tmp)$/.test(file))
  const damaged = ['recovery/journal.json.corrupt', 'recovery/pending/a.json.corrupt']
  expect(remains()).toEqual(damaged)

  begin()
  expect(remains()).toEqual(damaged)
  const age = (file: string, days: number) => {
    const then = new Date(Date.now() - days * DAY_MS)
    utimesSync(join(folder, 'recovery', file), then, then)
  }
  // The limit is 14 days, so at 15 the first file goes and at 13 the second stays.
  age('journal.json.corrupt', 15)
  age('pending/a.json.corrupt', 13)
  begin()
  expect(remains()).toEqual(damaged.slice(1))
})

test('old work goes after it was offered, never before', async () => {
  await begin().runtime.save(journal('a', 'unseen', Date.now() - 20 * DAY_MS))
  // Expects a single file in the folder, and sets back its modification time, which is what the
  // age is taken from.
  const age = () => {
    const [name = ''] = readdirSync(join(folder, 'recovery/pending'))
    const then = new Date(Date.now() - 15 * DAY_MS)
    utimesSync(join(folder, 'recovery/pending', name), then, then)
  }
  const { runtime } = begin()
  age()
  expect(await launchInfo(runtime)).toMatchObject({ texts: ['unseen'] })
  expect(await launchInfo(runtime)).toMatchObject({ texts: ['unseen'] })
  // Marking the work as offered rewrote the file and so renewed its time. It has to be aged again
  // before the limit of 14 days applies.
  age()
  expect(await launchInfo(runtime)).toMatchObject({ texts: [] })
})

test('of many snapshots the last one is written, and a wrong one changes nothing', async () => {
  const { runtime } = begin()
  // The first save starts writing at once and the second waits. The third replaces the second but
  // takes over its promise, so all three answer true although the second text is not written.
  const answers = ['first', 'second', 'third'].map((sql) => runtime.save(journal('a', sql)))
  expect(await Promise.all(answers)).toEqual([true, true, true])
  expect(await runtime.save({ v: 1, secret: 'hunter2' })).toBe(false)
  expect(logged.join()).toContain('refused')
  expect(logged.join()).not.toContain('hunter2')
  expect(await launchInfo(begin().runtime)).toMatchObject({ texts: ['third'] })
  // The new run has moved the live journal into the pending folder.
  expect(existsSync(join(folder, 'recovery/journal.json'))).toBe(false)
})

test('edits that reach us only while the machine shuts down are kept, and tabs alone are not', async () => {
  const edit = { tabIndex: 0, kind: 'update', schema: 's', table: 't', column: 'c' }
  const edits = [{ ...edit, pkValues: { id: '1' }, oldValue: 'old', newValue: 'new' }]
  for (const [sent, texts] of [
    [journal('a'), []],
    [{ ...journal('a'), edits }, ['select 1']],
  ] as const) {
    const { runtime } = begin()
    // Neither flag says that work is lost, so the end of the run must look into the live journal
    // itself. Edits in it get it set aside; with tabs alone it is deleted.
    runtime.windowClosed({ wasAgreed: false, losesWork: false }) // the page's report is on its way
    void runtime.save(sent, { durable: true })
    await runtime.end()
    // After the end this does nothing; otherwise it would delete the copy that was just set aside.
    runtime.resolve('a') // meant for the copy that was there before
    expect(await launchInfo(begin().runtime)).toMatchObject({ texts })
  }
})
