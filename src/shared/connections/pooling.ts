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

/** Shown before that, when the start-up SQL names the schemas of the session. */
export const PATH_LEFT_OUT =
  'The search_path of this connection would not last behind the pooler, so it was left out: names without a ' +
  'schema mean another one than you have set. Write the schema before them.'

/** Whether a statement of the start-up SQL does no more than that. */
export function setsSearchPath(statement: string): boolean {
  return SETS_PATH.test(statement)
}

const SETS_PATH =
  /^\s*(?:set\s+(?:session\s+)?search_path\b|select\s+set_config\('search_path', '(?:[^']|'')*', false\)[\s;]*$)/i
