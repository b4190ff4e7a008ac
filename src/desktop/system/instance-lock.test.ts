/*
 * Checks how two InstanceLock objects on the same temporary folder settle which one is first, and
 * how the other passes its launch on. Both run in this process and meet through instance.json,
 * which holds a port and a password. The tests share the folder, so the first must release its
 * lock before the second writes a stale address there.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { freePort } from '../../../scripts/free-port.mjs'
import { InstanceLock } from './instance-lock'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-lock-'))
afterAll(() => rmSync(folder, { recursive: true }))

test('the second launch is refused, and only it can hand its arguments over', async () => {
  const heard = vi.fn()
  const first = new InstanceLock(() => folder, heard)
  const second = new InstanceLock(() => folder, vi.fn())
  expect([first.claim(), second.claim()]).toEqual([true, false])

  const addressFile = join(folder, 'instance.json')
  // The file may appear some time after claim returns, hence the waiting. The mask leaves just the
  // permission bits: read and write for the owner, nothing for others.
  await vi.waitFor(() => expect(statSync(addressFile).mode & 0o777).toBe(0o600))
  const { port } = JSON.parse(readFileSync(addressFile, 'utf8')) as { port: number }
  const launch = { args: ['ketrel://open?path=/tmp/ä'], workingFolder: '/home/ann' }
  // Without resume, unread data could keep the socket from ever reaching 'close', which is awaited
  // below.
  const stranger = connect(port, '127.0.0.1').resume()
  stranger.end(JSON.stringify({ ...launch, password: 'guessed' }))
  await new Promise((resolve) => stranger.once('close', resolve))
  expect(heard).not.toHaveBeenCalled()

  await second.handOver(launch)
  expect(heard).toHaveBeenCalledExactlyOnceWith(launch)

  first.release()
  expect(second.claim()).toBe(true)
  second.release()
})

test('a launch that comes while the first one starts, after a crash, is not lost', async () => {
  // Stands for what a crashed instance leaves behind: a well-formed address with no listener.
  const old = { port: await freePort(), password: 'old' } // nobody listens there any more
  writeFileSync(join(folder, 'instance.json'), JSON.stringify(old))

  const heard = vi.fn()
  const first = new InstanceLock(() => folder, heard)
  const launch = { args: ['ketrel://open'], workingFolder: '/' }
  // Not awaited yet, because the claim comes later. The pause lets the handover meet the stale
  // address first, so it has to go on until the new one is there.
  const handedOver = new InstanceLock(() => folder, vi.fn()).handOver(launch)
  await new Promise((resolve) => setTimeout(resolve, 100))
  first.claim()
  await handedOver
  expect(heard).toHaveBeenCalledExactlyOnceWith(launch)
  first.release()
})
