// What does the user have to know where texts are not UTF-8, which is all that we read and write?

import type pg from 'pg'
import type { PgNotice } from '../../shared/results/query-result'
import { reportedSetting } from './reported-settings'

const NOT_IN_ENCODING = '22021'

/** Says how a text can be read that the server cannot send. A database without an encoding keeps any bytes. */
export function withEncodingHint(error: unknown, client: pg.Client): unknown {
  if (!(error instanceof Error) || !('code' in error) || error.code !== NOT_IN_ENCODING)
    return error
  if (reportedSetting(client, 'server_encoding') !== 'SQL_ASCII') return error
  return Object.assign(error, { hint: HINT })
}

const HINT =
  'This database has no encoding of its own (SQL_ASCII), and some of its texts are not UTF-8. Read such a column as ' +
  "convert_from(convert(convert_to(name, 'SQL_ASCII'), 'LATIN1', 'UTF8'), 'UTF8'), with the encoding that it was written in."

/** Says that an encoding which the user has just set does not last. */
export function encodingNotices(client: pg.Client): PgNotice[] {
  const encoding = reportedSetting(client, 'client_encoding') ?? 'UTF8'
  if (isUtf8(encoding)) return []
  const message =
    `Ketrel reads and writes UTF-8, and sets client_encoding back before the next statement. ` +
    `Texts in ${encoding} can be read with convert_from.`
  return [{ severity: 'NOTICE', message }]
}

export function isUtf8(encoding: string): boolean {
  return /^utf-?8$/i.test(encoding)
}
