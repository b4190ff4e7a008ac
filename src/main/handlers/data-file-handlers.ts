// Data files and DuckDB databases that the user picks in a dialog or drops on the window.

import type { AppContext } from '../app-context'
import { acceptDataFiles } from '../connections/data-files'
import { DATA_FILE_EXTENSIONS } from '../../shared/data-files/data-file-kind'
import type { Handlers } from './register-handlers'

const ALL_FILES = { name: 'All files', extensions: ['*'] }
const DATA_FILES = {
  name: 'Data files',
  extensions: [...DATA_FILE_EXTENSIONS.tabular, ...DATA_FILE_EXTENSIONS.database],
}
const DATABASES = { name: 'DuckDB database', extensions: DATA_FILE_EXTENSIONS.database }

export function dataFileHandlers({ shell }: Pick<AppContext, 'shell'>) {
  return {
    'ketrel:datafile:pick': async (_sender, what) => {
      const chosen = await shell.dialogs.chooseOpen(
        what === 'database'
          ? {
              title: 'Open a DuckDB database',
              kind: 'file',
              showHidden: true,
              filters: [DATABASES, ALL_FILES],
            }
          : {
              title: 'Open data files',
              kind: 'files',
              showHidden: true,
              filters: [DATA_FILES, ALL_FILES],
            },
      )
      return chosen.length > 0 ? acceptDataFiles(chosen) : null
    },
  } satisfies Handlers
}

export function acceptDroppedFiles({
  shell,
  mainWindow,
  launches,
}: Pick<AppContext, 'shell' | 'mainWindow' | 'launches'>): void {
  shell.requests.on('ketrel:datafile:drop', ({ window }, paths) => {
    if (window === mainWindow.current) void launches.openFiles(paths as string[])
  })
}
