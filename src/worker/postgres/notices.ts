// What the server remarks while a statement of the user runs (RAISE NOTICE and the like): shown at once,
// and kept for the statement's result.

import type pg from 'pg'
import type { PgNotice } from '../../shared/results/query-result'

const MAX_NOTICES_PER_STATEMENT = 1_000

export class Notices {
  /** Called with each notice as it arrives. */
  listener: ((notice: PgNotice) => void) | undefined
  #kept: PgNotice[] = []
  #dropped = 0

  add(notice: ServerNotice): void {
    if (this.#kept.length >= MAX_NOTICES_PER_STATEMENT) {
      this.#dropped++
      return
    }
    const kept = toPgNotice(notice)
    this.#kept.push(kept)
    this.listener?.(kept)
  }

  /** Those since the last call. */
  take(): PgNotice[] {
    const notices = this.#kept
    if (this.#dropped > 0) {
      const dropped = this.#dropped.toLocaleString('en-US')
      const limit = MAX_NOTICES_PER_STATEMENT
      notices.push({
        severity: 'NOTICE',
        message: `${dropped} more notices were not shown (limit ${limit} per statement).`,
      })
    }
    this.#kept = []
    this.#dropped = 0
    return notices
  }
}

type ServerNotice = Parameters<Parameters<typeof pg.Client.prototype.on<'notice'>>[1]>[0]

function toPgNotice({ message, severity, code, detail, hint, where }: ServerNotice): PgNotice {
  return {
    message: message ?? '',
    ...(severity && { severity }),
    ...(code && { code }),
    ...(detail && { detail }),
    ...(hint && { hint }),
    ...(where && { where }),
  }
}
