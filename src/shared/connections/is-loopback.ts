/** Whether the address leads back to this computer, where nobody on a network can listen in or answer. */
export function isLoopback(host: string): boolean {
  return /^(localhost|127(\.\d+){3}|::1)$/i.test(host)
}
