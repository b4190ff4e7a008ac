// Gives every test file the addresses of real servers: those already running, or a set of its own.
import type { TestProject } from 'vitest/node'
import { findRunningServers, startTestServers } from '../../scripts/test-servers.mjs'

export default async function setup(project: TestProject) {
  const running = findRunningServers()
  if (running) {
    project.provide('servers', running)
    return
  }
  const { servers, stop } = await startTestServers()
  project.provide('servers', servers)
  return stop
}
