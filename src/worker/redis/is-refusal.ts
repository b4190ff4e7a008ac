/** Whether the server answered with an error that says this. Connections break with errors of their own. */
export function isRefusal(error: unknown, words: string): error is Error {
  return (
    error instanceof Error &&
    error.name === 'ReplyError' &&
    error.message.toLowerCase().includes(words)
  )
}

/**
 * Whether the server takes no login like ours. It would refuse the same one again, and many lock an account after a few
 * refusals. `error`: of opening a connection. Sentinels' refusals are quoted by the client.
 */
export function isRefusedLogin(error: Error): boolean {
  return /\b(?:WRONGPASS|NOAUTH|invalid password)\b/.test(error.message)
}
