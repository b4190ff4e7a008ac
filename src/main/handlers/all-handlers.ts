// Every family of requests that the application answers.

import type { AppContext } from '../app-context'
import { appHandlers } from './app-handlers'
import { auditHandlers } from './audit-handlers'
import { connectionHandlers } from './connection-handlers'
import { dataFileHandlers } from './data-file-handlers'
import { notificationHandlers } from './notification-handlers'
import { queryHandlers } from './query-handlers'
import { recordHandlers } from './record-handlers'
import type { Handlers } from './register-handlers'

export function allHandlers(app: AppContext): Handlers {
  return {
    ...appHandlers(app),
    ...connectionHandlers(app),
    ...dataFileHandlers(app),
    ...queryHandlers(app),
    ...notificationHandlers(app),
    ...recordHandlers(app),
    ...auditHandlers(app),
  }
}
