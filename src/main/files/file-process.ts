// Where a file process starts. What runs here may be held for hours by a share that went silent; see
// `in-file-process.ts`, by which the application asks for these functions.

import * as folders from '../../desktop/dialogs/folder-disk'
import * as disk from '../../desktop/files/disk'
import { serveFiles } from '../../desktop/files/serve-files'
import * as backupFolder from '../backup/assert-own-files'
import * as backup from '../backup/backup-disk'
import * as sqlite from '../connections/sqlite-disk'
import * as workspaceWatch from '../workspace/watch-disk'
import * as workspace from '../workspace/workspace-disk'

serveFiles({ backup, backupFolder, disk, folders, sqlite, workspace, workspaceWatch })
