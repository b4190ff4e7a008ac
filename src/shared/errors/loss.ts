// A request failed without an answer of the server: what became of the change that it asked for? The process
// that keeps the connection knows, and says it beside the failure's sentence. The page reads it here and
// never out of the words, which may well quote a table called "econnreset".

const LOSSES = [
  'undone', // the transaction died with its connection
  'maybe-applied', // the statement may have changed something before the connection dropped
  'dropped', // so did the connection under this one; whether it was a read is for its sender to say
] as const
export type Loss = (typeof LOSSES)[number]

/** Undefined when the server answered with the failure, or nothing was sent to it. */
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
