// Which web permissions the page gets. The browser knows no "everything else", so each one is refused
// by its name; a name that this version does not know is no harm.
import type { DevToolsConnection } from './devtools-connection'

// What the application calls a permission, where the browser's protocol has another word for it.
const PROTOCOL_NAMES: Record<string, string> = { 'clipboard-sanitized-write': 'clipboard-write' }

// Without these, the browser would ask the user before the page may connect to the application.
const OWN_ROAD = ['local-network-access', 'local-network', 'loopback-network']

const KNOWN = [
  ...['accelerometer', 'ambient-light-sensor', 'background-fetch', 'background-sync', 'camera'],
  ...['captured-surface-control', 'clipboard-read', 'clipboard-write', 'display-capture'],
  ...['geolocation', 'gyroscope', 'idle-detection', 'keyboard-lock', 'local-fonts', 'magnetometer'],
  ...['microphone', 'midi', 'nfc', 'notifications', 'payment-handler', 'periodic-background-sync'],
  ...['persistent-storage', 'pointer-lock', 'screen-wake-lock', 'speaker-selection'],
  ...['storage-access', 'top-level-storage-access', 'web-app-installation', 'window-management'],
]

export async function setPermissions(
  devTools: DevToolsConnection,
  origin: string,
  granted: readonly string[],
): Promise<void> {
  const names = new Set([...OWN_ROAD, ...granted.map((name) => PROTOCOL_NAMES[name] ?? name)])
  const set = (name: string, setting: 'granted' | 'denied') =>
    devTools
      .send('Browser.setPermission', { permission: { name }, setting, origin })
      .catch(() => undefined)
  await Promise.all([
    ...KNOWN.filter((name) => !names.has(name)).map((name) => set(name, 'denied')),
    ...[...names].map((name) => set(name, 'granted')),
  ])
}
