// Shows dates, intervals and bytes in the same forms whatever the user's settings say, since the same file would else
// mean something else elsewhere. What Ketrel itself asks of a table is fetched with fixed settings, fractions with all
// their digits too. The user's own statements are computed under the user's settings, and their rows are rewritten.

import { leadingKeyword } from '../../shared/sql/sql-skeleton'
import { hasUnknownCall } from '../../shared/sql/function-calls'
import { looksLikeWriteSql } from '../../shared/sql/looks-like-write-sql'
import { fixedForms, type Rewrite } from './fixed-forms'
import { mayWriteByFunction } from './may-write-by-function'
import { reportedSetting } from './reported-settings'
import type { PostgresSession } from './session'
import type { WhileFetching } from './statement'

/** Returns what rewrites the values of a type; undefined when the session writes them as we want them. */
export function rewrittenOutput(
  session: PostgresSession,
): ((typeOid: number) => Rewrite | undefined) | undefined {
  if (!hasOtherOutput(session)) return undefined
  const { client } = session
  return fixedForms({
    dateStyle: reportedSetting(client, 'DateStyle') ?? 'ISO',
    intervalStyle: reportedSetting(client, 'IntervalStyle') ?? 'postgres',
    timeZone: reportedSetting(client, 'TimeZone') ?? '',
  })
}

/**
 * Returns the settings to fetch the rows with; undefined for a statement whose rows need none, or which
 * might store texts in these forms.
 */
export async function fixedOutput(
  session: PostgresSession,
  sql: string,
): Promise<WhileFetching | undefined> {
  if (!hasOtherOutput(session) || session.txnState === 'error' || !fetchesValues(sql))
    return undefined
  if (!session.isGuarded && !session.seesFunctions && hasUnknownCall(sql)) return undefined
  const isHarmless =
    session.isGuarded ||
    !session.seesFunctions ||
    !(await mayWriteByFunction(sql, async (question, names) => {
      return (await session.ask(question, names)).rows
    }))
  return isHarmless ? FIXED_OUTPUT : undefined
}

function fetchesValues(sql: string): boolean {
  const keyword = leadingKeyword(sql)
  if (keyword === 'fetch') return true
  // A statement that asks for the settings should return the user's own.
  const asksForSettings = keyword === 'show' || /current_setting|pg_settings/i.test(sql)
  return !asksForSettings && keyword !== 'explain' && !looksLikeWriteSql(sql)
}

/**
 * Whether the session writes values in other forms. For the settings that the server does not report, see
 * `NAMES_OUTPUT`.
 */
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

/** SQL expression: does a new session write bytes or fractions in other forms? */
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
