// How the tile of the rail shows an update, and what a click on it does.

import type { UpdateStatus } from '../../../shared/updates/update-status'

export interface UpdateView {
  /**
   * The object form stands for a download. Its percent is absent when an update has been found but
   * no progress is known yet.
   */
  readonly icon: 'refresh' | 'refreshing' | 'download' | 'problem' | { readonly percent?: number }
  readonly label: string
  readonly title: string
  /**
   * Absent while checking, downloading or restarting, when a click has nothing to start.
   */
  readonly action?: 'check' | 'install'
  readonly look: 'plain' | 'accent' | 'warn'
}

/**
 * There is no default case, so under strict type checking a new kind of status fails to compile
 * here until it has a view.
 */
export function updateView(status: UpdateStatus): UpdateView {
  // The base for the quiet states. Each spreads it first and then overrides, so the order within
  // those objects matters.
  const plain = { icon: 'refresh', label: 'Updates', look: 'plain' } as const
  switch (status.kind) {
    case 'idle':
      return { ...plain, title: 'Check for updates', action: 'check' }
    case 'checking':
      return { ...plain, icon: 'refreshing', label: 'Checking…', title: 'Checking for updates' }
    case 'not-available': {
      const title = `Ketrel ${status.version} is the latest version. Click to check again.`
      return { ...plain, title, action: 'check' }
    }
    case 'available': {
      const title = `Ketrel ${status.version} found. Downloading.`
      return { ...plain, icon: {}, label: 'Found', title }
    }
    case 'downloading': {
      // Rounded once for icon, label and title, so they agree: 41.6 shows as 42 in all three.
      const percent = Math.round(status.percent)
      const title = `Downloading the update, ${percent}%`
      return { ...plain, icon: { percent }, label: `${percent}%`, title }
    }
    case 'downloaded': {
      const title = `Restart to update to Ketrel ${status.version}`
      return { icon: 'refresh', label: 'Restart', title, action: 'install', look: 'accent' }
    }
    case 'restarting': {
      const title = `Restarting to install Ketrel ${status.version}`
      return { icon: 'refreshing', label: 'Restarting', title, look: 'accent' }
    }
    case 'available-manual': {
      const title = `Download Ketrel ${status.version}${status.reason ? `. ${status.reason}` : ''}`
      return { icon: 'download', label: 'Update', title, action: 'install', look: 'accent' }
    }
    case 'error': {
      // Drops one final full stop, since the title adds its own: "No network." becomes "No
      // network. Click to check again."
      const title = `${status.message.replace(/\.$/, '')}. Click to check again.`
      return { icon: 'problem', label: 'Retry', title, action: 'check', look: 'warn' }
    }
  }
}
