// What only SQLite has: copies of its file.

import type { HandlerContext, RequestHandlers } from '../request-handlers'

export function sqliteRequests({ session }: HandlerContext) {
  return {
    sqliteBackup: async ({ kind, filePath }) => ({
      kind: 'sqliteBackupDone',
      filePath,
      ...(await session.require('sqlite', kind).backupTo(filePath)),
    }),
  } satisfies RequestHandlers
}
