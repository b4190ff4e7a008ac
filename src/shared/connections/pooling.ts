// Does a pooler stand before the server, and how does it lend its few server sessions to many programs? For
// as long as a program stays connected, or for one transaction. Settings and locks last no longer than that.

import { z } from 'zod'

export const Pooling = z.enum(['session', 'transaction'])
export type Pooling = z.infer<typeof Pooling>

/** Shown once, when a pooler turns out to lend another session for each transaction. */
export const POOLED_BY_TRANSACTION =
  'It lends this connection another server session for each transaction. LISTEN, SET, session roles, ' +
  'backups and restores need a session of their own, so they are not offered here. Connect to the server ' +
  'itself for them.'

export const BACKUP_NEEDS_SESSION =
  'A pooler gives this connection another server session for each transaction, and a backup or restore needs ' +
  'one of its own. Connect to the server itself for it.'
