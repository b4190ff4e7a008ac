// Does what a link, the command line, the file manager or a drop on the window asks for.

import type { LaunchAction } from '../../../shared/workspace/launch-action'
import { leaveQuietOverlay } from '../../commands/choose-command'
import { openChosenFiles } from '../../commands/open-chosen-files'
import { useSession } from '../../store/use-session'
import { handleLaunch } from '../../store/workspace/launch-actions'

export async function answerLaunch(action: LaunchAction): Promise<void> {
  if (action.kind !== 'files') return handleLaunch(action)
  if (action.scripts.length + action.data.files.length > 0) {
    leaveQuietOverlay()
    // The settings may be open, where the command was installed that opens the file.
    useSession.getState().setCanvasMode('database')
  }
  await openChosenFiles(action)
}
