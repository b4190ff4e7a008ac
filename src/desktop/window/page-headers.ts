// What the page itself may do, told to the browser with the page: scripts and data from its own
// address and the bridge only, no new windows, no embedded pages, no devices.
export function pageHeaders(socketUrl: string, devUrl: string | undefined): Record<string, string> {
  // The development server adds inline scripts, and has a socket of its own for reloading.
  const devScript = devUrl ? " 'unsafe-inline'" : ''
  const devSocket = devUrl ? ` ${devUrl} ${devUrl.replace(/^http/, 'ws')}` : ''
  const policy = [
    'sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-downloads',
    "default-src 'none'",
    `script-src 'self'${devScript}`,
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "font-src 'self' data:",
    "worker-src 'self' blob:",
    `connect-src 'self' data: blob: ${new URL(socketUrl).origin}${devSocket}`,
    "base-uri 'none'",
    "form-action 'none'",
  ]
  const devices = ['usb', 'hid', 'serial', 'camera', 'microphone', 'geolocation', 'midi']
  return {
    'Content-Security-Policy': policy.join('; '),
    'Permissions-Policy': devices.map((device) => `${device}=()`).join(', '),
    'Referrer-Policy': 'no-referrer',
    'X-Content-Type-Options': 'nosniff',
    'Cache-Control': 'no-store',
  }
}
