// Joins a long reply that arrives in pieces. The code that packs them is in another file,
// so that the page does not load it.

import { openedRows } from '../results/open-rows'
import type { RedisCommandResult } from './records'

export function openReply({ rows, ...result }: RedisCommandResult): RedisCommandResult {
  return rows ? { ...result, reply: openedRows(rows).flat().join('') } : result
}
