// Which staged edits could change the wrong row because of a repeated hour? When clocks are set back in autumn, a
// TIMESTAMP of MySQL has the same text for two moments, and the server takes one of them when it looks for the text.

import { plural } from '../../../shared/plural'
import { ipc } from '../../base/ipc'
import type { SessionGet } from '../session/session'
import { ownValue } from '../../base/own-value'
import { tableColumns } from '../tables/table-key'
import { isNewRow, type PendingEdit } from '../session/pending-edit'
import type { RowPlace } from '../tables/row-key-of'

const TIMES_AT_ONCE = 200

export async function findRepeatedTimes(
  get: SessionGet,
  edits: readonly PendingEdit[],
): Promise<{ message: string; editIds: string[] } | undefined> {
  const columns = edits[0] ? timeColumns(get, edits[0]) : [] // all edits of a tab are of one table
  if (columns.length === 0) return undefined
  const timesOf = new Map(
    edits.map((edit) => [edit.id, isNewRow(edit) ? [] : timesIn(edit, columns)]),
  )
  const repeated = await repeatedAmong([...timesOf.values()].flat())
  if (repeated.size === 0) return undefined
  const editIds = edits
    .map(({ id }) => id)
    .filter((id) => timesOf.get(id)?.some((time) => repeated.has(time)))
  return { message: refusal([...repeated]), editIds }
}

/** Throws when the key of the row holds a time that occurs twice, since it could find the other row. */
export async function assertSingleTimes(get: SessionGet, place: RowPlace): Promise<void> {
  const repeated = await repeatedAmong(timesIn(place, timeColumns(get, place)))
  if (repeated.size > 0) throw new Error(refusal([...repeated]))
}

function refusal(times: readonly string[]): string {
  const verb = plural(times.length, 'occurs', 'occur')
  return (
    `${times.join(', ')} ${verb} twice in the time zone of this session, so the key does not say which row ` +
    "is meant. Run SET time_zone = '+00:00', refresh the table and edit the row again."
  )
}

/** The columns of the key that hold a TIMESTAMP. */
function timeColumns(
  get: SessionGet,
  { schema: name, table }: Omit<RowPlace, 'pkValues'>,
): string[] {
  const { activeConfig, schema } = get()
  if (activeConfig?.engine !== 'mysql') return []
  return tableColumns(schema, name, table)
    .filter(({ isPrimaryKey, dataType }) => isPrimaryKey && /^timestamp\b/i.test(dataType))
    .map((column) => column.name)
}

function timesIn({ pkValues }: Pick<RowPlace, 'pkValues'>, columns: readonly string[]): string[] {
  return columns.flatMap((name) => ownValue(pkValues, name) ?? [])
}

async function repeatedAmong(times: readonly string[]): Promise<Set<string>> {
  const different = [...new Set(times)]
  const repeated = new Set<string>()
  for (let start = 0; start < different.length; start += TIMES_AT_ONCE) {
    const some = different.slice(start, start + TIMES_AT_ONCE)
    const { rows } = await ipc.query.run(repeatedTimesSql(some.length), some, { internal: true })
    for (const [time] of rows) repeated.add(String(time))
  }
  return repeated
}

/**
 * Selects the times that also stand for another moment. They are found by counting on from the clock of the
 * day before, and back from the day after.
 */
function repeatedTimesSql(count: number): string {
  const times = Array.from(
    { length: count },
    (_, at) => `SELECT $${at + 1} AS text, FLOOR(UNIX_TIMESTAMP($${at + 1})) AS moment`,
  )
  return `
    SELECT text FROM (
      SELECT text, moment, local_time,
        TIMESTAMPDIFF(SECOND, FROM_UNIXTIME(moment - 86400), local_time) - 86400 AS by_day_before,
        TIMESTAMPDIFF(SECOND, FROM_UNIXTIME(moment + 86400), local_time) + 86400 AS by_day_after
      FROM (
        SELECT text, moment, FROM_UNIXTIME(moment) AS local_time FROM (${times.join(' UNION ALL ')}) AS given
      ) AS placed
    ) AS compared
    WHERE (by_day_before <> 0 AND FROM_UNIXTIME(moment + by_day_before) = local_time)
      OR (by_day_after <> 0 AND FROM_UNIXTIME(moment + by_day_after) = local_time)`
}
