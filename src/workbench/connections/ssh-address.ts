// An SSH server in one field, as one writes it after "ssh": user@host, with a port where it is not 22.

import type { SshAddress } from '../../shared/settings/settings-secrets'

const SSH_PORT = 22

/** Undefined when the user or the host is missing, or the port is none. */
export function parseSshAddress(text: string): SshAddress | undefined {
  const [, user, bracketed, plain, digits] =
    /^(?:ssh:\/\/)?(\S+)@(?:\[([^\]\s@]+)\]|([^:\s/@]+))(?::(\d+))?$/i.exec(text.trim()) ?? []
  const host = bracketed ?? plain
  const port = digits === undefined ? SSH_PORT : Number(digits)
  return user && host && port >= 1 && port <= 65_535 ? { user, host, port } : undefined
}

export function formatSshAddress({ user, host, port }: SshAddress): string {
  const server = host.includes(':') ? `[${host}]` : host
  return `${user}@${server}${port === SSH_PORT ? '' : `:${port}`}`
}
