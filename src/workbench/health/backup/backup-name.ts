// The file name that is offered for a backup.

import type { BackupRequest } from '../../../shared/admin/admin-jobs'

type Kind = Pick<BackupRequest, 'format' | 'gzip'>

export function backupName(database: string, kind: Kind): string {
  const stem = database.replace(/[^\w.-]+/g, '_') || 'database'
  return `${stem}.${kind.format === 'directory' ? 'dir' : backupEnding(kind)}`
}

/** Without the dot; undefined for a folder. */
export function backupEnding({ format, gzip }: Kind): string | undefined {
  switch (format) {
    case 'custom':
      return 'dump'
    case 'tar':
      return 'tar'
    case 'plain':
      return gzip ? 'sql.gz' : 'sql'
    case 'directory':
      return undefined
  }
}
