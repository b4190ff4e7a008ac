// Without strict mode a MySQL server keeps 0 for 'abc' and the first letters of a text that is too long, and
// calls that a success. How are the edits of a grid saved as they were typed, or refused, on every server?

import { errorInfoOf } from '../../shared/errors/error-info'
import type { EditSession } from '../edit-batch'
import type { MysqlSession } from './session'

type RunEdit = EditSession['run']

const NO_DEFAULT_VALUE = 1364

export function isStrict(mode: string): boolean {
  return /STRICT_(?:ALL|TRANS)_TABLES/.test(mode)
}

export function withStrictMode(mode: string): string {
  return isStrict(mode) ? mode : [mode, 'STRICT_ALL_TABLES'].filter(Boolean).join(',')
}

/** Runs edits on a session that is strict by now. `mode` is the one that it had. */
export function strictRun(session: MysqlSession, mode: string, run: RunEdit): RunEdit {
  if (isStrict(mode)) return run
  const setMode = (names: string) => session.run('SET SESSION sql_mode = $1', [names])
  return async (sql, params) => {
    try {
      return await run(sql, params)
    } catch (error) {
      if (errorInfoOf(error)?.errno !== NO_DEFAULT_VALUE) throw error
    }
    // Without strict mode the server fills the columns that a new row leaves out, and the table may rely
    // on that.
    await setMode(mode)
    try {
      const result = await run(sql, params)
      await refuseOtherWarnings(session)
      return result
    } finally {
      await setMode(withStrictMode(mode)).catch(() => {})
    }
  }
}

async function refuseOtherWarnings(session: MysqlSession): Promise<void> {
  const { rows } = await session.run('SHOW WARNINGS')
  const other = rows.find(([level, code]) => level === 'Warning' && code !== NO_DEFAULT_VALUE)
  if (other) throw new Error(String(other[2]))
}
