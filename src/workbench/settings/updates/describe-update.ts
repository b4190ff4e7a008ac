// Where an update stands, in the sentence that the settings show.

import { compareVersions } from '../../../shared/updates/compare-versions'
import type { UpdateStatus } from '../../../shared/updates/update-status'
import { formatBytes } from '../../base/format-bytes'

/**
 * Set by the build. If it is undefined or empty, the sentence about an outdated feed leaves out
 * the host.
 */
const downloadPage = import.meta.env.VITE_DOWNLOAD_PAGE as string | undefined

/** `appVersion` may still be unknown. */
export function describeUpdate(status: UpdateStatus, appVersion: string | undefined): string {
  switch (status.kind) {
    case 'idle':
      return 'Click "Check now" to look for a new version.'
    case 'checking':
      return 'Checking for updates…'
    case 'not-available':
      // Compares without the pre-release parts: running 1.5.0-beta.1 against a feed at 1.5.0
      // counts as equal, while 1.5.0 against 1.4.0 means the feed is behind. With appVersion
      // unknown, the comparison is skipped.
      if (appVersion && compareVersions(released(status.version), released(appVersion)) < 0) {
        const from = downloadPage ? ` from ${new URL(downloadPage).host}` : ''
        return (
          `Update feed is behind — it advertises v${status.version}, you are running v${appVersion}. ` +
          `Auto-update cannot reach you; download the current build${from}.`
        )
      }
      // Until the app's own version has arrived, the one from the feed stands in.
      return `You are on the latest version (v${appVersion ?? status.version}).`
    case 'available':
      return `Update v${status.version} found — downloading in the background.`
    case 'available-manual':
      return `Update v${status.version} is available. ${status.reason ?? 'Download it to update.'}`
    case 'downloading': {
      // Rounded first, so that formatBytes gets whole bytes.
      const speed = formatBytes(Math.round(status.bytesPerSecond))
      return `Downloading update — ${Math.round(status.percent)}% (${speed}/s)`
    }
    case 'downloaded':
      return `Update v${status.version} is ready — restart to install.`
    case 'restarting':
      return `Restarting to install v${status.version}…`
    case 'error':
      return `Update problem: ${status.message}`
  }
}

/**
 * Cuts from the first hyphen on: "1.5.0-beta.2" becomes "1.5.0", and "1.5.0" stays as it is.
 */
function released(version: string): string {
  return version.replace(/-.*/, '')
}
