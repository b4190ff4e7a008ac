/*
 * Checks on real files in a temporary folder that KnownFiles parses a file again only once it has
 * changed, counting the parses through the callback.
 */
import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { atEnd } from '../../../tests/support/at-end'
import { KnownFiles } from './known-files'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-known-'))
atEnd(() => rmSync(folder, { recursive: true, force: true }))
afterEach(() => void vi.useRealTimers())

test('of many files only the changed one is read again', () => {
  const read: string[] = []
  const files = new KnownFiles((name, text) => {
    read.push(name)
    return text
  })
  const names = ['a', 'b', 'c']
  const put = (name: string, text: string) => {
    writeFileSync(join(folder, name), text)
    utimesSync(join(folder, name), 1, 1) // as tools that keep dates do
  }
  const look = () => {
    // Emptied so that only the latest pass is counted.
    read.length = 0
    files.lookAgain()
    return names.map((name) => files.read(name, join(folder, name)))
  }
  for (const name of names) put(name, 'former')
  look()
  look()
  expect(read).toEqual(names) // written a moment ago, so another write might go unseen

  // A minute ahead, the files count as settled. The first pass still parses them and keeps their
  // state; the second finds it.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 })
  look()
  look()
  expect(read).toEqual([])
  // Same length and same date as before, so only the change time differs.
  put('b', 'latter')
  expect(look()[1]).toEqual({ state: 'read', content: 'latter' })
  expect(read).toEqual(['b'])
})
