// Which settings may this account change? One that may change none is refused with every request that sends
// any, even if it only asks for what holds already; and no server takes a setting that it does not know.

import type { ClickHouseSettings } from '@clickhouse/client'
import type { Row } from '../../shared/results/query-result'

/** What our reader of results expects: other values would lose or change some of them. */
const EXPECTED: Record<string, string> = {
  output_format_json_quote_64bit_integers: '0', // documents and lists would hold texts for numbers
  output_format_json_quote_decimals: '0',
  output_format_json_quote_denormals: '1', // NaN would be NULL
  output_format_json_validate_utf8: '0', // bytes that are no text would be replaced
  http_write_exception_in_output_format: '0', // a failure would look like a row
}
const TIME_LIMIT = 'max_execution_time'
const PLAN_FORMAT = 'explain_query_plan_default'
const names = ['readonly', TIME_LIMIT, PLAN_FORMAT, ...Object.keys(EXPECTED)]

export const ACCOUNT_SETTINGS = `SELECT version(), name, value, readonly, max
FROM system.settings WHERE name IN (${names.map((name) => `'${name}'`).join(', ')})`

/**
 * What a statement may do: `readOnly` neither writes nor changes a setting, `userReads` may change
 * settings, and `user` may also write.
 */
export type Access = 'readOnly' | 'userReads' | 'user'

export interface AccountSettings {
  /** To be sent with every request. */
  readonly always: ClickHouseSettings
  /** Keeps a request from writing; empty where the account cannot write anyway. */
  readonly access: (access: Access) => ClickHouseSettings
  readonly timeLimit: (milliseconds: number) => ClickHouseSettings
  /** Failures behind the first rows arrive as one more row, and nothing can be done about it. */
  readonly writesFailuresAsRows: boolean
  /** Plans are drawn with lines unless EXPLAIN is told otherwise. */
  readonly drawsPlans: boolean
}

/** `rows` answer `ACCOUNT_SETTINGS`. */
export function readAccountSettings(rows: readonly Row[]): AccountSettings {
  const settings = new Map(
    rows.map(([, name, value, isFixed, max]) => [
      String(name),
      { value: String(value), isFixed: Number(isFixed) === 1, max: Number(max ?? Infinity) },
    ]),
  )
  const always = Object.entries(EXPECTED).filter(([name, wanted]) => {
    const setting = settings.get(name)
    return setting && !setting.isFixed && setting.value !== wanted
  })
  const limit = settings.get(TIME_LIMIT)
  const failures = settings.get('http_write_exception_in_output_format')
  return {
    always: Object.fromEntries(always),
    access(access) {
      if (access === 'user' || settings.get('readonly')?.value !== '0') return {}
      return { readonly: access === 'readOnly' ? '1' : '2' }
    },
    timeLimit(milliseconds) {
      if (milliseconds <= 0 || !limit || limit.isFixed) return {}
      return { [TIME_LIMIT]: Math.min(Math.ceil(milliseconds / 1_000), limit.max) }
    },
    writesFailuresAsRows: failures?.value === '1' && failures.isFixed,
    drawsPlans: settings.has(PLAN_FORMAT),
  }
}
