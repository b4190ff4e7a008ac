// Every family of requests that the application answers.

import type { AppContext } from '../app-context'
import { adminHandlers } from './admin-handlers'
import { agentHandlers } from './agent-handlers'
import { aiHandlers } from './ai-handlers'
import { appHandlers } from './app-handlers'
import { auditHandlers } from './audit-handlers'
import { compareHandlers } from './compare-handlers'
import { connectionHandlers } from './connection-handlers'
import { dataFileHandlers } from './data-file-handlers'
import { editHandlers } from './edit-handlers'
import { exportHandlers } from './export-handlers'
import { importHandlers } from './import-handlers'
import { mcpHandlers } from './mcp-handlers'
import { launchHandlers } from './launch-handlers'
import { memoryHandlers } from './memory-handlers'
import { notificationHandlers } from './notification-handlers'
import { opensearchHandlers } from './opensearch-handlers'
import { queryHandlers } from './query-handlers'
import { recordHandlers } from './record-handlers'
import { recoveryHandlers } from './recovery-handlers'
import { redisHandlers } from './redis-handlers'
import type { Handlers } from './register-handlers'
import { safeRunHandlers } from './safe-run-handlers'
import { settingsHandlers } from './settings-handlers'
import { structureHandlers } from './structure-handlers'
import { supportHandlers } from './support-handlers'
import { updateHandlers } from './update-handlers'
import { vaultHandlers } from './vault-handlers'
import { workspaceHandlers } from './workspace-handlers'

/**
 * Merges the families into one table from channel name to handler. Required makes the type check
 * fail when no family answers a channel that Handlers declares, so a new channel needs its handler
 * before the program builds. A new family has to be spread here, or its requests go unanswered.
 */
export function allHandlers(app: AppContext): Required<Handlers> {
  // Each channel should belong to a single family, because a later spread silently replaces an
  // earlier handler of the same name. Some families keep state in the closure made by their call,
  // such as the picked paths of adminHandlers and the approved reads of aiHandlers. A second call
  // of allHandlers would start with empty state that the first table does not share.
  return {
    ...appHandlers(app),
    ...connectionHandlers(app),
    ...vaultHandlers(app),
    ...settingsHandlers(app),
    ...dataFileHandlers(app),
    ...queryHandlers(app),
    ...editHandlers(app),
    ...safeRunHandlers(app),
    ...exportHandlers(app),
    ...compareHandlers(app),
    ...structureHandlers(app),
    ...importHandlers(app),
    ...redisHandlers(app),
    ...opensearchHandlers(app),
    ...memoryHandlers(app),
    ...mcpHandlers(app),
    ...notificationHandlers(app),
    ...recordHandlers(app),
    ...auditHandlers(app),
    ...recoveryHandlers(app),
    ...aiHandlers(app),
    ...agentHandlers(app),
    ...updateHandlers(app),
    ...supportHandlers(app),
    ...adminHandlers(app),
    ...workspaceHandlers(app),
    ...launchHandlers(app),
  }
}
