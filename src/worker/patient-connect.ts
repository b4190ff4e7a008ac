// Gives up a connect when the server takes the connection and then stays silent, even after the login, or
// when the user cancels it. Either would otherwise hold the connect for ever.

const SILENCE_MS = 10_000

/** Shown when the other side may be no such server at all. */
export const NO_ANSWER = 'The server took the connection, but did not answer.'
const FELL_SILENT = 'The server stopped answering after the login.'

/** Fails when the server is silent for too long, and at once when the signal gives the connect up. */
export async function answerInTime<Answer>(
  answer: Promise<Answer>,
  signal?: AbortSignal,
  complaint?: string,
): Promise<Answer> {
  let timer: NodeJS.Timeout | undefined
  const silence = new Promise<never>((_resolve, reject) => {
    const error =
      complaint === undefined
        ? Object.assign(new Error(FELL_SILENT), { code: 'ETIMEDOUT', reached: 'login' })
        : Object.assign(new Error(complaint), { code: 'ETIMEDOUT' })
    timer = setTimeout(() => reject(error), SILENCE_MS)
  })
  try {
    return await Promise.race([unlessGivenUp(answer, signal), silence])
  } finally {
    clearTimeout(timer)
  }
}

/** For work that has time limits of its own. */
export async function unlessGivenUp<Outcome>(
  work: Promise<Outcome>,
  signal: AbortSignal | undefined,
): Promise<Outcome> {
  if (!signal) return work
  let giveUp = () => {}
  const end = new Promise<never>((_resolve, reject) => {
    giveUp = () => reject(signal.reason as Error)
    if (signal.aborted) giveUp()
    signal.addEventListener('abort', giveUp)
  })
  try {
    return await Promise.race([work, end])
  } finally {
    signal.removeEventListener('abort', giveUp)
  }
}
