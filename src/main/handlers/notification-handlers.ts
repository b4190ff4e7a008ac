// PostgreSQL's LISTEN and NOTIFY. What is sent is audited like a statement; what arrives is pushed to the
// page by itself.

import { singleQuoted } from '../../shared/engines/text-literals'
import { PgListenRequest, PgNotifyRequest } from '../../shared/notifications/listen-notify'
import type { AppContext } from '../app-context'
import type { Handlers } from './register-handlers'
import { runAudited } from './run-recorded'
import { validated } from './validated'

export function notificationHandlers(app: AppContext) {
  const { session } = app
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
      const sql = `SELECT pg_notify(${singleQuoted(channel)}, ${singleQuoted(payload)})`
      await runAudited(app, { sql, source: 'notify' }, () =>
        session.callWorker({ kind: 'pgNotify', channel, payload }, 'pgListenAck'),
      )
    },
  } satisfies Handlers
}
