// Says in the user's words that a request did not get through. What `fetch` throws is "fetch failed" or
// "terminated", with the reason for the log behind it.

export function networkFailure(error: unknown): unknown {
  const isOfNetwork = error instanceof TypeError || (error as Error).name === 'TimeoutError'
  if (!isOfNetwork) return error
  return new Error('the connection to the update server failed', { cause: error })
}
