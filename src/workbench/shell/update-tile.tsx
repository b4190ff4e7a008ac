/*
 * Shows the app's update as a tile in the rail, with icon, label, colour and next action all taken
 * from `updateView`. A press either installs the update or runs a check. Only the short answer "Up
 * to date" is kept here, as local state.
 */
import { Download, RefreshCw, TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import { ipc } from '../base/ipc'
import { updateView, type UpdateView } from '../settings/updates/update-view'
import { useUpdate } from '../settings/updates/use-update'
import { ProgressRing } from '../ui/progress-ring'
import { RailButton } from './rail-button'

const UP_TO_DATE_MS = 4_000

const looks = {
  plain: '',
  accent: 'bg-accent-fill text-white not-disabled:hover:bg-accent-fill',
  warn: 'text-warning-text',
}

/** Shows where the update of Ketrel itself stands; a click takes the next step. */
export function UpdateTile() {
  const view = updateView(useUpdate(({ status }) => status))
  const [isUpToDate, setUpToDate] = useState(false) // answers a check that the user has just asked for
  const { action } = view

  async function act(): Promise<void> {
    // Installing ends the function here. Every other action runs a check, and only 'not-available'
    // brings up the answer.
    if (action === 'install') return ipc.update.install()
    const { kind } = await ipc.update.check()
    if (kind !== 'not-available') return
    setUpToDate(true)
    setTimeout(() => setUpToDate(false), UP_TO_DATE_MS)
  }

  // The answer replaces only the neutral label 'Updates', so any other label from the view wins. A
  // view without an action disables the tile.
  return (
    <RailButton
      icon={<UpdateIcon icon={view.icon} />}
      label={isUpToDate && view.label === 'Updates' ? 'Up to date' : view.label}
      title={view.title}
      aria-live="polite"
      disabled={action === undefined}
      onClick={() => void act()}
      className={looks[view.look]}
    />
  )
}

function UpdateIcon({ icon }: Pick<UpdateView, 'icon'>) {
  switch (icon) {
    case 'refresh':
      return <RefreshCw />
    case 'refreshing':
      return <RefreshCw className="size-4.5 animate-spin" />
    case 'download':
      return <Download />
    case 'problem':
      return <TriangleAlert />
    default:
      // An icon that is none of the names above is an object with the props of the ring.
      return <ProgressRing {...icon} />
  }
}
