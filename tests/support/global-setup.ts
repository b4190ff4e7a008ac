// Gives every test file the addresses of real servers: those already running, or a set of its own. Also bundles
// the process by which the code under test reads files.
import { fork } from 'node:child_process'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { TestProject } from 'vitest/node'
import { bundle, entries } from '../../scripts/build.mjs'
import { findRunningServers, type TestServers } from '../../scripts/test-servers.mjs'

const script = fileURLToPath(new URL('../../scripts/test-servers.mjs', import.meta.url))

const cache = fileURLToPath(new URL('../../node_modules/.cache', import.meta.url))

export default async function setup(project: TestProject) {
  const folder = join(cache, 'test-files', String(process.pid))
  await bundle(
    entries.find(({ output }) => output === 'file-process.js')!,
    folder,
  )
  project.provide('fileProcess', join(folder, 'file-process.js'))
  const stopServers = await provideServers(project)
  return async () => {
    rmSync(folder, { recursive: true, force: true })
    await stopServers?.()
  }
}

async function provideServers(project: TestProject): Promise<(() => unknown) | undefined> {
  const running = findRunningServers()
  if (running) {
    project.provide('servers', running)
    return undefined
  }
  // In a group of its own, so that what breaks off the tests leaves it the time to clean up.
  const keeper = fork(script, [], { detached: true })
  const ended = new Promise<void>((resolve) => keeper.once('exit', () => resolve()))
  const servers = await new Promise<TestServers>((resolve, reject) => {
    keeper.once('message', (message) => resolve(message as TestServers))
    keeper.once('exit', () => reject(new Error('The servers for the tests did not start.')))
  })
  project.provide('servers', servers)
  return () => {
    keeper.disconnect()
    return ended
  }
}
