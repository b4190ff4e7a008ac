// Waits for a file that lies anywhere. A drive that went silent never answers, and whatever waits for it would hold
// the user's session, and on the server its locks.

const ANSWER_WITHIN_MS = 30_000 // a slow drive that writes down what it got may take most of it
const LOOK_EVERY_MS = 100

/** The work goes on, but nobody waits for it any more. */
export class CancelledWaitError extends Error {}

/** Resolves with the work. Fails when the user cancels, or when it takes longer than on any drive that works. */
export async function whileDiskAnswers<Value>(
  work: Promise<Value>,
  isCancelled: () => boolean,
): Promise<Value> {
  let timer: NodeJS.Timeout | undefined
  const givenUp = new Promise<never>((_resolve, reject) => {
    const until = performance.now() + ANSWER_WITHIN_MS
    timer = setInterval(() => {
      if (isCancelled()) reject(new CancelledWaitError('cancelled'))
      else if (performance.now() > until) {
        reject(new Error("its drive or network share doesn't answer"))
      }
    }, LOOK_EVERY_MS)
  })
  try {
    return await Promise.race([work, givenUp])
  } finally {
    clearInterval(timer)
  }
}
