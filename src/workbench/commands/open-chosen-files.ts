// Opens files that were dropped on the window, or opened with Ketrel from elsewhere. Scripts open in tabs, and tabs
// belong to a connection: without one, scripts wait until the user has connected.

import type { PickedFile } from '../../shared/bridge/page-hooks'
import type { ChosenFiles } from '../../shared/workspace/launch-action'
import { handleDroppedDataFiles } from '../store/data-files/use-data-files'
import { useSession } from '../store/use-session'
import { useUpdateToasts } from '../store/use-update-toasts'
import { commandAvailable, engineOf } from './command-available'
import { openChosenSqlFile } from './sql-file-commands'

const SHOWN_MS = 8_000
const TOAST = 'waiting-scripts'

let waiting: readonly PickedFile[] = []

export async function openChosenFiles({ data, scripts }: ChosenFiles): Promise<void> {
  if (data.files.length > 0 || data.problems.length > 0) await handleDroppedDataFiles(data)
  waiting = [...waiting, ...scripts]
  await openWaiting()
  const [first] = waiting
  if (!first) return
  useUpdateToasts.getState().push(
    {
      id: TOAST,
      tone: 'info',
      title: 'Connect to open it',
      detail: `${first.name} opens as soon as you are connected to an SQL database.`,
      actions: [],
    },
    SHOWN_MS,
  )
}

async function openWaiting(): Promise<void> {
  const engine = engineOf()
  if (waiting.length === 0 || !commandAvailable('openFile', engine, engine !== undefined)) return
  const files = waiting
  waiting = []
  useUpdateToasts.getState().dismiss(TOAST)
  for (const file of files) await openChosenSqlFile(file) // one after the other, so that the tabs keep their order
}

useSession.subscribe(({ connectionState }, previous) => {
  if (connectionState !== previous.connectionState) void openWaiting()
})
