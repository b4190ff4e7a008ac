/** Whether the server answered with an error that says this. Connections break with errors of their own. */
export function isRefusal(error: unknown, words: string): error is Error {
  return (
    error instanceof Error &&
    error.name === 'ReplyError' &&
    error.message.toLowerCase().includes(words)
  )
}
