// PostgreSQL writes dates, intervals, fractions and bytes as the session or the role has them set, so that the
// same file would mean something else elsewhere. A statement is therefore understood under the user's
// settings, and its rows are fetched under these, in the same message to the server.

import { leadingKeyword } from '../../shared/sql/sql-skeleton'
import { looksLikeWriteSql } from '../../shared/sql/looks-like-write-sql'
import { mayWriteByFunction } from './may-write-by-function'
import { reportedSetting } from './reported-settings'
import type { PostgresSession } from './session'
import type { WhileFetching } from './statement'

/** Undefined for a statement whose rows come in these forms anyway, or which may store such texts. */
export async function fixedOutput(
  session: PostgresSession,
  sql: string,
): Promise<WhileFetching | undefined> {
  if (!hasOtherOutput(session) || session.txnState === 'error' || !fetchesValues(sql))
    return undefined
  const isHarmless =
    session.isGuarded ||
    !(await mayWriteByFunction(sql, async (question, names) => {
      return (await session.run(question, names)).rows
    }))
  return isHarmless ? FIXED_OUTPUT : undefined
}

function fetchesValues(sql: string): boolean {
  const keyword = leadingKeyword(sql)
  if (keyword === 'fetch') return true
  // Who asks for the settings wants to see their own.
  const asksForSettings = keyword === 'show' || /current_setting|pg_settings/i.test(sql)
  return !asksForSettings && keyword !== 'explain' && !looksLikeWriteSql(sql)
}

/** Whether the session has other forms than these; of the rest it is told by `NAMES_OUTPUT`. */
function hasOtherOutput({ client, mayHaveOtherOutput }: PostgresSession): boolean {
  return (
    mayHaveOtherOutput ||
    !(reportedSetting(client, 'DateStyle') ?? 'ISO').startsWith('ISO') ||
    (reportedSetting(client, 'IntervalStyle') ?? 'postgres') !== 'postgres'
  )
}

/** Finds the settings that the server does not report: after a text with one of them, it may be changed. */
export const NAMES_OUTPUT = /extra_float_digits|bytea_output/i

// Old servers have another way to shorten fractions, which more digits would spoil.
const SHORTENS_FRACTIONS = `current_setting('server_version_num')::int >= 120000`

/** An expression: does a session that begins have other forms among those? */
export const HAS_OTHER_OUTPUT = `(current_setting('bytea_output') <> 'hex'
  OR ${SHORTENS_FRACTIONS} AND current_setting('extra_float_digits')::int < 1)`

const SETTINGS = ['DateStyle', 'IntervalStyle', 'extra_float_digits', 'bytea_output']

// All end with the transaction. `ISO` leaves it to the user whether the day or the month comes first in a text.
const FIXED_OUTPUT: WhileFetching = {
  change: `SELECT ${SETTINGS.map((name) => `current_setting('${name}')`).join(', ')},
    set_config('DateStyle', 'ISO', true), set_config('IntervalStyle', 'postgres', true),
    set_config('bytea_output', 'hex', true),
    CASE WHEN ${SHORTENS_FRACTIONS} THEN set_config('extra_float_digits', '1', true) END`,
  restore: (before) => ({
    sql: `SELECT ${SETTINGS.map((name, index) => `set_config('${name}', $${index + 1}, true)`).join(', ')}`,
    params: before.slice(0, SETTINGS.length),
  }),
}
