// Puts a long reply together again. Apart from what takes it to pieces, as the rows of results are.

import { openedRows } from '../results/open-rows'
import type { RedisCommandResult } from './records'

export function openReply({ rows, ...result }: RedisCommandResult): RedisCommandResult {
  return rows ? { ...result, reply: openedRows(rows).flat().join('') } : result
}
