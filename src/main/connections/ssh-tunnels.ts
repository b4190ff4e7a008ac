// The SSH tunnels that are open or opening, each under the id of whoever needs it.

import type { ClientChannel } from 'ssh2'
import { logger } from '../log/logger'
import { CLOSED_WHILE_OPENING, connectSsh } from './connect-ssh'
import type { LocalEnd, SshTunnels, TunnelRequest } from './connection-services'
import type { KnownHostKeys } from './known-host-keys'
import { SshTunnel } from './ssh-tunnel'

interface Entry {
  readonly target: string
  readonly abort: AbortController
  readonly opening: Promise<SshTunnel>
  tunnel?: SshTunnel
}

export function createSshTunnels(hostKeys: KnownHostKeys): SshTunnels {
  const entries = new Map<string, Entry>()

  return {
    async openTunnel(request: TunnelRequest): Promise<LocalEnd> {
      const { id, host, port } = request
      const target = `${host}:${port}`
      let entry = entries.get(id)
      const isUsable = entry?.target === target && entry.tunnel?.isOpen !== false
      if (!entry || !isUsable) {
        close(id, 'replaced')
        entry = start(request, target)
      }
      const tunnel = await entry.opening
      if (!tunnel.isOpen) throw new Error(CLOSED_WHILE_OPENING)
      return tunnel.localEnd
    },

    async dialTarget(id: string): Promise<ClientChannel> {
      const entry = entries.get(id)
      if (!entry) throw new Error('The SSH tunnel is closed.')
      return (await entry.opening).dial()
    },

    closeTunnel: (id) => close(id, 'closed'),
    closeAllTunnels: () => {
      for (const id of [...entries.keys()]) close(id, 'shutdown')
    },
    tunnelForwardError: (id) => entries.get(id)?.tunnel?.forwardError,
  }

  function start(request: TunnelRequest, target: string): Entry {
    const { id } = request
    const abort = new AbortController()
    const opening = open(request, abort.signal)
    const entry: Entry = { target, abort, opening }
    entries.set(id, entry)
    opening.then(
      (tunnel) => {
        entry.tunnel = tunnel
      },
      () => {
        if (entries.get(id) === entry) entries.delete(id)
      },
    )
    return entry
  }

  async function open({ id, ssh, host, port }: TunnelRequest, signal: AbortSignal) {
    const route = `${host}:${port} via ${ssh.host}:${ssh.port}`
    const client = await connectSsh(ssh, hostKeys, signal)
    const tunnel = await SshTunnel.open(client, { host, port }, () => {
      logger.warn(`[ketrel-ssh] lost the tunnel of ${id} to ${route}`)
    })
    if (signal.aborted) {
      tunnel.close()
      throw new Error(CLOSED_WHILE_OPENING)
    }
    logger.info(`[ketrel-ssh] opened the tunnel of ${id} to ${route}`)
    return tunnel
  }

  function close(id: string, reason: string): void {
    const entry = entries.get(id)
    if (!entry) return
    entries.delete(id)
    const { tunnel, abort } = entry
    if (!tunnel) return abort.abort()
    if (!tunnel.isOpen) return
    tunnel.close()
    logger.info(`[ketrel-ssh] closed the tunnel of ${id}: ${reason}`)
  }
}
