// PostgreSQL's LISTEN and NOTIFY, and what the server says without being asked.

import type { PgNotice } from '../../shared/results/query-result'
import type { HandlerContext, RequestHandlers } from '../request-handlers'

export function notificationRequests({ session, emit }: HandlerContext) {
  const postgres = session.driver('postgres')
  const tellNotice = (notice: PgNotice) => emit({ kind: 'pgNotice', id: 'notice-event', notice })
  postgres.setNoticeListener(tellNotice)
  session.driver('mysql').setNoticeListener(tellNotice)
  postgres.setNotificationListener((notification) =>
    emit({ kind: 'pgNotification', id: 'pg-notification-event', notification }),
  )

  return {
    pgListen: async ({ kind, channel }) => {
      await session.require('postgres', kind).listen(channel)
      return { kind: 'pgListenAck' }
    },

    pgUnlisten: async ({ kind, channel }) => {
      await session.require('postgres', kind).unlisten(channel)
      return { kind: 'pgListenAck' }
    },

    pgNotify: async ({ kind, channel, payload }) => {
      await session.require('postgres', kind).notify(channel, payload)
      return { kind: 'pgListenAck' }
    },
  } satisfies RequestHandlers
}
