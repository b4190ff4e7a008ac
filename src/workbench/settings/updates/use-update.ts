// The state of Ketrel's own update, for the tile, the top bar and the settings. The application reports every
// change; the page asks for the state once, when it starts.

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

/** Called once for each page. Returns a function that stops following. */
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
    () => {}, // the next change is reported anyway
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
  // When the network is down, an automatic check ends as idle, as if it had never run.
  return hasEnded && status.kind !== 'idle' ? Date.now() : before.lastCheckedAt
}
