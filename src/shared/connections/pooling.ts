// Some servers are reached through a pooler, which lends a few server sessions to many programs: for as long
// as a program stays connected, or from one transaction to the next. Then nothing lasts longer than that.

import { z } from 'zod'

export const Pooling = z.enum(['session', 'transaction'])
export type Pooling = z.infer<typeof Pooling>

/** What the user reads once, when a connection turns out to lead through a pooler that does so. */
export const POOLED_BY_TRANSACTION =
  'It lends this connection another server session for each transaction. LISTEN, SET, session roles, ' +
  'backups and restores need a session of their own, so they are not offered here. Connect to the server ' +
  'itself for them.'

export const BACKUP_NEEDS_SESSION =
  'A pooler gives this connection another server session for each transaction, and a backup or restore needs ' +
  'one of its own. Connect to the server itself for it.'
