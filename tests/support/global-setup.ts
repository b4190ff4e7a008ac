// Gives every test file the addresses of real servers: those already running, or a set of its own.
import { fork } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import type { TestProject } from 'vitest/node'
import { findRunningServers, type TestServers } from '../../scripts/test-servers.mjs'

const script = fileURLToPath(new URL('../../scripts/test-servers.mjs', import.meta.url))

export default async function setup(project: TestProject) {
  const running = findRunningServers()
  if (running) {
    project.provide('servers', running)
    return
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
