/*
 * Tests reading and saving through the separate file process by stopping that process with a
 * signal, which looks from here like a drive that went silent. The tests share two small files in
 * a temporary folder, and what one leaves in them is what the next finds. The last test calls
 * `replaceFile` directly in its own process, to see the signs of work that it gives on the way.
 */
import { execFileSync } from 'node:child_process'
import {
  appendFileSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { atEnd } from '../../../tests/support/at-end'
import { reasonOf } from '../dialogs/disk-failure'
import { replaceFile } from './disk'
import { existing, files, readInParts } from './in-file-process'
import { beginWork, SilentError, type Working } from './still-working'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-files-'))
const near = join(folder, 'near.sql')
const far = join(folder, 'far.sql')
writeFileSync(near, 'select 1')
writeFileSync(far, 'select 2')
atEnd(() => rmSync(folder, { recursive: true }))

/** Holds our file process, as a drive does that went silent. Returns what lets go of it. */
function holdProcess(): () => void {
  // Looks among the children of this process for one with the title or the script name of a file
  // process.
  const ours = ['-P', String(process.pid), '-f', 'ketrel-files|file-process']
  // Exactly one may match: two ids on two lines would not make a number.
  const pid = Number(execFileSync('pgrep', ours).toString().trim())
  // A stopped process can't catch this signal and stays connected, so its silence is all that
  // gives it away.
  process.kill(pid, 'SIGSTOP')
  const letGo = () => void process.kill(pid, 'SIGCONT')
  atEnd(() => {
    try {
      letGo()
    } catch {
      // It has ended.
    }
  })
  return letGo
}

test('a drive that goes silent holds nothing else, and what was given up is not done later', async () => {
  // Also starts the process, which then waits idle and is the one that gets stopped.
  expect(await files.readText(near)).toBe('select 1')
  const letGo = holdProcess()
  // Takes the idle process, so the read below finds none waiting and starts another.
  const save = files.replaceFile(far, Buffer.from('select 3'))
  expect(await files.readText(near)).toBe('select 1') // by another process
  await expect(save).rejects.toMatchObject({
    code: 'ESILENT',
    message: expect.stringContaining(`${far} doesn't answer`),
  })
  await expect(files.readText(far)).rejects.toThrow("doesn't answer") // nobody joins the queue
  // `far.sql` is left out before the disk is asked, as a process still waits for it, and `gone`
  // doesn't exist.
  expect(await existing([far, near, join(folder, 'gone')])).toEqual([near])

  letGo()
  // The path stays refused until the process left behind has exited, hence the repeated tries. The
  // old text shows that the save was not made up for afterwards.
  await vi.waitFor(async () => expect(await files.readText(far)).toBe('select 2'))
  expect(readdirSync(folder).sort()).toEqual(['far.sql', 'near.sql'])
  await files.replaceFile(far, Buffer.from('select 4'))
  expect(readFileSync(far, 'utf8')).toBe('select 4')
})

test('a large file comes in parts, and what is wrong with a path is told by its code', async () => {
  const large = join(folder, 'large.csv')
  writeFileSync(large, Buffer.alloc(1_000_000, 'a'))
  let length = 0
  for await (const part of readInParts(large)) {
    // A part has at most 128 KiB, so most of the file is still unread after the first. The three
    // added bytes are therefore read too: 1,000,000 + 3.
    if (length === 0) appendFileSync(large, 'bcd') // so it is not all in memory yet
    length += part.length
  }
  expect(length).toBe(1_000_003)
  // The code has to survive the way between the processes, where an error travels as a message and
  // is built anew.
  await expect(files.readText(join(folder, 'gone'))).rejects.toMatchObject({ code: 'ENOENT' })
  // This device never ends, so it is refused when opened rather than read.
  await expect(files.readText('/dev/zero')).rejects.toThrow('not a file')
})

test('a save that is given up at its last step is not called undone', () => {
  const signs: Working[] = []
  beginWork((sign) => signs.push(sign))
  replaceFile(far, Buffer.from('select 5'))
  // The last sign comes right before the new file takes the old one's name. From there on silence
  // leaves open whether the save was done; before that it was surely not.
  expect(signs.at(-1)).toMatchObject({ mayBeDone: true })
  expect(signs.slice(0, -1).some(({ mayBeDone }) => mayBeDone)).toBe(false)
  expect(reasonOf(new SilentError(far, true))).toContain('may hold the new text all the same')
})
