// What became of the update that the previous run restarted for?

import type { UpdateLaunchInfo } from '../../../shared/updates/update-status'
import { useUpdateToasts } from '../../store/use-update-toasts'
import { openExternal } from './open-external'
import { releaseNotesUrl } from './release-notes-url'

/**
 * For the success notice only; the failure notice is pushed without a duration.
 */
const UPDATED_SHOWN_MS = 12_000

/**
 * The defaults are looked up at each call, and a caller can pass its own push and open instead.
 */
export function announceUpdateOutcome(
  info: UpdateLaunchInfo | undefined,
  push = useUpdateToasts.getState().push,
  open = openExternal,
): void {
  // Without a version there is nothing to name in the title or the id, so such a report is
  // dropped.
  if (!info || info.outcome === 'none' || info.version === null) return
  const { version, logPath, downloadUrl } = info
  if (info.outcome === 'updated') {
    const notes = releaseNotesUrl(version)
    push(
      {
        id: `updated-${version}`,
        tone: 'info',
        title: `Updated to Ketrel ${version}`,
        actions: notes ? [{ label: 'What’s new', run: () => open(notes) }] : [],
      },
      UPDATED_SHOWN_MS,
    )
    return
  }
  // Reached by every outcome other than 'none' and 'updated'. The log path and the download button
  // appear only if they were supplied.
  push({
    id: `update-failed-${version}`,
    tone: 'warn',
    title: 'The update could not be installed',
    detail:
      `Ketrel ${version} did not install, so you are still on the old version.` +
      (logPath ? ` Details: ${logPath}` : ''),
    actions: downloadUrl ? [{ label: 'Download manually', run: () => open(downloadUrl) }] : [],
  })
}
