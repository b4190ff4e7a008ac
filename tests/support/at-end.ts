// What a test file starts or writes outside its own process ends with the file, also when a test failed or
// the whole run was broken off: `atEnd(() => server.kill())`.
import { afterAll } from 'vitest'

const cleanUps: (() => unknown)[] = []

/** The last one runs first. */
export function atEnd(cleanUp: () => unknown): void {
  cleanUps.unshift(cleanUp)
}

afterAll(async () => {
  for (const cleanUp of cleanUps.splice(0)) await cleanUp()
})

// The run was broken off: there is no time to wait for anything.
for (const event of ['SIGTERM', 'SIGINT', 'disconnect']) {
  process.once(event, () => {
    for (const cleanUp of cleanUps.splice(0)) void cleanUp()
    process.kill(process.pid, 'SIGKILL')
  })
}
