// Some commands wait on the server until something comes, for ever if the user asks for that. They are sent
// with a limit, so that the server ends them before we have to hang up.

import { blockTimeoutPosition } from '../../shared/redis/block-timeout-position'

export function withBlockLimit(words: readonly string[], limitMs: number): string[] {
  const position = timeoutPosition(words)
  const timeout = words[position]
  if (timeout === undefined) return [...words]
  const isInMilliseconds = words[position - 1]?.toUpperCase() === 'BLOCK'
  const limit = isInMilliseconds ? limitMs : limitMs / 1_000
  const isWithin = Number(timeout) > 0 && Number(timeout) <= limit
  return isWithin ? [...words] : words.with(position, String(limit))
}

/** -1 for commands whose timeout we cannot set. */
function timeoutPosition(words: readonly string[]): number {
  switch (words[0]?.toUpperCase()) {
    case 'BLPOP':
    case 'BRPOP':
    case 'BZPOPMIN':
    case 'BZPOPMAX':
    case 'BRPOPLPUSH':
    case 'BLMOVE':
      return words.length > 1 ? words.length - 1 : -1
    case 'BLMPOP':
    case 'BZMPOP':
      return 1
    default:
      return blockTimeoutPosition(words)
  }
}
