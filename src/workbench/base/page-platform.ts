// Which system the page runs on: "darwin", "win32" or "linux".

import type { KetrelApi } from '../../shared/bridge/ketrel-api'

/** The platform that the bridge reports; undefined when the bridge script did not load. */
export function bridgePlatform(): KetrelApi['platform'] | undefined {
  return (globalThis.ketrel as KetrelApi | undefined)?.platform
}

/** Writes it on the root element, where styles and key names find it. */
export function markPlatform(): void {
  const { dataset } = document.documentElement
  const platform = bridgePlatform()
  if (!platform) {
    console.error('[ketrel] The bridge object is missing: the bridge script did not load.')
  }
  dataset.platform = platform ?? (navigator.userAgent.includes('Mac') ? 'darwin' : 'win32')
  if (dataset.platform === 'darwin') dataset.vibrancy = ''
}
