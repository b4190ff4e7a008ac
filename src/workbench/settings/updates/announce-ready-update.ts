// Announces an update that is ready to install, once for each version. After the notice is dismissed, the top
// bar and the rail still offer the restart.

import { ipc } from '../../base/ipc'
import { useUpdateToasts } from '../../store/use-update-toasts'
import { openExternal } from './open-external'
import { releaseNotesUrl } from './release-notes-url'

const SHOWN_MS = 30_000

const announced = new Set<string>()

export function announceReadyUpdate(version: string): void {
  if (announced.has(version)) return
  announced.add(version)
  const { push, dismiss } = useUpdateToasts.getState()
  const id = `ready-${version}`
  const restart = () => {
    dismiss(id)
    void ipc.update.install()
  }
  const notes = releaseNotesUrl(version)
  push(
    {
      id,
      tone: 'info',
      title: `Ketrel ${version} is ready`,
      detail: 'Restart to update. Your open SQL tabs are saved and come back.',
      actions: [
        { label: 'Restart to update', run: restart },
        ...(notes ? [{ label: 'What’s new', run: () => openExternal(notes) }] : []),
      ],
    },
    SHOWN_MS,
  )
}
