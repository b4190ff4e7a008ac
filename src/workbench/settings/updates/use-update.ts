// Where the application's own update stands, for the tile, the top bar and the settings. The application
// tells every change; until the first one the page asks.

import { create } from 'zustand'
import type { UpdateStatus } from '../../../shared/updates/update-status'
import { ipc } from '../../base/ipc'
import { announceReadyUpdate } from './announce-ready-update'

export interface UpdateState {
  readonly status: UpdateStatus
  readonly lastCheckedAt: number | null
}

export const useUpdate = create<UpdateState>()(() => ({
  status: { kind: 'idle' },
  lastCheckedAt: null,
}))

/** Once for the page. Gives back what ends it. */
export function followUpdates(): () => void {
  let wasTold = false
  const end = ketrelEvents.on('ketrel:update:status', (status) => {
    wasTold = true
    showStatus(status)
  })
  ipc.update.status().then(
    (status) => {
      if (!wasTold) showStatus(status)
    },
    () => {}, // the next change is told anyway
  )
  return end
}

function showStatus(status: UpdateStatus): void {
  useUpdate.setState((before) => ({ status, lastCheckedAt: checkedAt(status, before) }))
  if (status.kind === 'downloaded') announceReadyUpdate(status.version)
}

function checkedAt(status: UpdateStatus, before: UpdateState): number | null {
  if (status.kind === 'not-available') return status.checkedAt
  const hasEnded = before.status.kind === 'checking' && status.kind !== 'checking'
  // A check that nobody asked for ends as if it had not been, when the network is down.
  return hasEnded && status.kind !== 'idle' ? Date.now() : before.lastCheckedAt
}
