// PostgreSQL's LISTEN and NOTIFY. What is sent is audited like a statement; what arrives is pushed to the
// page by itself.

import { singleQuoted } from '../../shared/engines/text-literals'
import { errorText } from '../../shared/errors/error-text'
import { PgListenRequest, PgNotifyRequest } from '../../shared/notifications/listen-notify'
import type { AppContext } from '../app-context'
import type { Handlers } from './register-handlers'
import { validated } from './validated'

export function notificationHandlers({ session, audit }: AppContext) {
  return {
    'ketrel:pg:listen': async (_sender, sent) => {
      const { channel } = validated(PgListenRequest, sent)
      await session.callWorker({ kind: 'pgListen', channel }, 'pgListenAck')
    },
    'ketrel:pg:unlisten': async (_sender, sent) => {
      const { channel } = validated(PgListenRequest, sent)
      await session.callWorker({ kind: 'pgUnlisten', channel }, 'pgListenAck')
    },
    'ketrel:pg:notify': async (_sender, sent) => {
      const { channel, payload } = validated(PgNotifyRequest, sent)
      const origin = await session.origin()
      const ts = Date.now()
      const record = (error?: string) => {
        const sql = `SELECT pg_notify(${singleQuoted(channel)}, ${singleQuoted(payload)})`
        const durationMs = Date.now() - ts
        audit.recordAuditStatements(origin, [{ sql, source: 'notify', error, durationMs, ts }])
      }
      try {
        await session.callWorker({ kind: 'pgNotify', channel, payload }, 'pgListenAck')
      } catch (failure) {
        record(errorText(failure))
        throw failure
      }
      record()
    },
  } satisfies Handlers
}
