// What the application remembers of earlier work: the statements that were run, and copies of schemas.

import { HistoryListOpts } from '../../shared/history/query-history'
import { SchemaSnapshotSaveRequest } from '../../shared/schema/schema-snapshot'
import type { AppContext } from '../app-context'
import type { Handlers } from './register-handlers'
import { requireId, validated } from './validated'

/**
 * Input from the page is checked here before it gets to the stores. Options sent as null to the
 * list handler become undefined first, which the optional schema accepts.
 */
export function recordHandlers({ history, snapshots }: AppContext) {
  return {
    'ketrel:history:list': (_sender, options) =>
      history.listHistory(validated(HistoryListOpts.optional(), options ?? undefined)),
    'ketrel:history:latest': (_sender, options) => {
      // Anything but a text turns into undefined, as if no connection had been named, and raises
      // no error.
      const connectionId: unknown = options?.connectionId
      return history.latestHistory(typeof connectionId === 'string' ? connectionId : undefined)
    },
    'ketrel:history:text': (_sender, id) => history.historyText(id),
    'ketrel:history:clear': () => history.clearHistory(),
    'ketrel:history:delete': (_sender, id) => {
      // Types do not bind what the page sends at run time, so '7' and 1.5 are refused here, before
      // anything is deleted.
      if (!Number.isInteger(id)) throw new Error('history id must be a number')
      history.deleteHistoryEntry(id)
    },

    'ketrel:schemaSnapshot:list': () => snapshots.listSchemaSnapshots(),
    'ketrel:schemaSnapshot:get': (_sender, id) => snapshots.getSchemaSnapshot(requireId(id)),
    'ketrel:schemaSnapshot:save': (_sender, snapshot) =>
      snapshots.saveSchemaSnapshot(validated(SchemaSnapshotSaveRequest, snapshot)),
    'ketrel:schemaSnapshot:delete': (_sender, id) => snapshots.deleteSchemaSnapshot(requireId(id)),
  } satisfies Handlers
}
