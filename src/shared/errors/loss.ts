// A request failed without an answer of the server: what became of the change that it asked for? The process
// that keeps the connection knows, and says it beside the failure's sentence. The page reads it here and
// never out of the words, which may well quote a table called "econnreset".

const LOSSES = [
  'undone', // the transaction died with its connection, or the statement was never sent
  'maybe-applied', // the statement may have changed something before the connection dropped, or before it was stopped
  'dropped', // the connection dropped; only the sender knows whether the statement just read
] as const
export type Loss = (typeof LOSSES)[number]

/** Returns what became of the change. Undefined when no connection was lost, as with an error that the server sent. */
export function lossOf(thrown: unknown): Loss | undefined {
  const loss = thrown instanceof Error && 'loss' in thrown ? thrown.loss : undefined
  return isLoss(loss) ? loss : undefined
}

export function errorWithLoss(message: string, loss?: Loss, options?: ErrorOptions): Error {
  return Object.assign(new Error(message, options), loss && { loss })
}

export function isLoss(value: unknown): value is Loss {
  return LOSSES.includes(value as Loss)
}
