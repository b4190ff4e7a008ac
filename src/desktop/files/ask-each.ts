// Asks the disk about many paths at once. One of them may lie on a share that went silent, as a folder of a home
// does where a share is mounted; the answers about the others still come.

import { leaveUnanswered } from './serve-files'
import { stillWorking } from './still-working'

const QUIET_MS = 1_000
const LOOK_EVERY_MS = 100
const AT_ONCE = 500 // more would keep this process from saying that it still works

/** Returns the answers by path, without those that did not come. `ask` never fails. */
export async function askEach<Answer>(
  paths: readonly string[],
  ask: (path: string) => Promise<Answer>,
): Promise<Map<string, Answer>> {
  const answers = new Map<string, Answer>()
  for (let start = 0; start < paths.length; start += AT_ONCE) {
    stillWorking()
    await askSome(paths.slice(start, start + AT_ONCE), ask, answers)
  }
  leaveUnanswered(paths.filter((path) => !answers.has(path)))
  return answers
}

/** Resolves with the last answer, or when none has come for a while. */
async function askSome<Answer>(
  paths: readonly string[],
  ask: (path: string) => Promise<Answer>,
  answers: Map<string, Answer>,
): Promise<void> {
  let lastAt = performance.now()
  const asked = paths.map(async (path) => {
    answers.set(path, await ask(path))
    lastAt = performance.now()
  })
  let timer: NodeJS.Timeout | undefined
  const quiet = new Promise<void>((resolve) => {
    timer = setInterval(() => {
      if (performance.now() - lastAt > QUIET_MS) resolve()
    }, LOOK_EVERY_MS)
  })
  await Promise.race([Promise.all(asked), quiet])
  clearInterval(timer)
}
