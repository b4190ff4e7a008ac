// Asks the disk about many paths at once. One of them may lie on a share that went silent, as a folder of a home
// does where a share is mounted; the answers about the others still come.

import { leaveUnanswered } from './serve-files'
import { stillWorking } from './still-working'

const QUIET_MS = 1_000

/** Returns the answers by path, without those that did not come. `ask` never fails. */
export async function askEach<Answer>(
  paths: readonly string[],
  ask: (path: string) => Promise<Answer>,
): Promise<Map<string, Answer>> {
  const answers = new Map<string, Answer>()
  const waitsFor = new Set(paths)
  let quiet: NodeJS.Timeout | undefined
  await new Promise<void>((resolve, reject) => {
    const listen = () => {
      clearTimeout(quiet)
      quiet = setTimeout(resolve, QUIET_MS)
    }
    const asked = paths.map(async (path) => {
      answers.set(path, await ask(path))
      waitsFor.delete(path)
      if (answers.size % 256 === 0) listen()
      stillWorking()
    })
    listen()
    Promise.all(asked).then(() => resolve(), reject)
  }).finally(() => clearTimeout(quiet))
  leaveUnanswered([...waitsFor])
  return answers
}
