// The SSH tunnels that are open or opening, each under the id of whoever needs it.

import { isDeepStrictEqual } from 'node:util'
import type { ClientChannel } from 'ssh2'
import type { ConnectionSshConfig } from '../../shared/connections/connection-ssh-config'
import { logger } from '../log/logger'
import { CLOSED_WHILE_OPENING, connectSsh } from './connect-ssh'
import type { LocalEnd, SshTunnels, TunnelRequest } from './connection-services'
import type { KnownHostKeys } from './known-host-keys'
import { SshTunnel } from './ssh-tunnel'

const HANDED_ON_FOR_MS = 10_000

/**
 * `tunnel` is missing as long as `opening` is pending, and stays set after the tunnel is lost.
 */
interface Entry {
  readonly target: string
  readonly ssh: ConnectionSshConfig
  readonly abort: AbortController
  readonly opening: Promise<SshTunnel>
  tunnel?: SshTunnel
}

export function createSshTunnels(hostKeys: KnownHostKeys): SshTunnels {
  const entries = new Map<string, Entry>()
  const handedOn = new Set<string>() // the ids that they had

  return {
    // Three ways lead to a tunnel: the id's own, one that was handed on, or a new one. Only the
    // target decides whether the id's own is kept; changed login settings take effect after it is
    // closed.
    async openTunnel(request: TunnelRequest): Promise<LocalEnd> {
      const { id, host, port } = request
      const target = `${host}:${port}`
      let entry = entries.get(id)
      // `!== false` also lets an entry without a tunnel pass, so callers who come during the
      // opening share it.
      const isUsable = entry?.target === target && entry.tunnel?.isOpen !== false
      if (!entry || !isUsable) {
        close(id, 'replaced')
        entry = takeOver(request, target) ?? start(request, target)
      }
      const tunnel = await entry.opening
      // The tunnel may have been closed or lost since it opened, and its port would then be gone.
      if (!tunnel.isOpen) throw new Error(CLOSED_WHILE_OPENING)
      return tunnel.localEnd
    },

    async dialTarget(id: string): Promise<ClientChannel> {
      const entry = entries.get(id)
      if (!entry) throw new Error('The SSH tunnel is closed.')
      return (await entry.opening).dial()
    },

    closeTunnel: (id) => close(id, 'closed'),
    // The entry stays under its id until someone takes it over. That removes the id from
    // `handedOn`, so the timer finds nothing to delete and leaves the tunnel alone. The timer does
    // not keep the process running.
    handOnTunnel(id) {
      handedOn.add(id)
      setTimeout(() => {
        if (handedOn.delete(id)) close(id, 'nobody took it over')
      }, HANDED_ON_FOR_MS).unref()
    },
    closeAllTunnels: () => {
      for (const id of [...entries.keys()]) close(id, 'shutdown')
    },
    tunnelForwardError: (id) => entries.get(id)?.tunnel?.forwardError,
  }

  function takeOver({ id, ssh }: TunnelRequest, target: string): Entry | undefined {
    for (const formerId of handedOn) {
      const entry = entries.get(formerId)
      if (!entry?.tunnel?.isOpen || entry.target !== target) continue
      if (!isDeepStrictEqual(entry.ssh, ssh)) continue
      handedOn.delete(formerId)
      entries.delete(formerId)
      entries.set(id, entry)
      return entry
    }
    return undefined
  }

  // Enters the attempt before anything is awaited, so a second request in the same moment finds
  // it.
  function start(request: TunnelRequest, target: string): Entry {
    const { id, ssh } = request
    const abort = new AbortController()
    const opening = open(request, abort.signal)
    const entry: Entry = { target, ssh, abort, opening }
    entries.set(id, entry)
    opening.then(
      (tunnel) => {
        entry.tunnel = tunnel
      },
      () => {
        // An aborted attempt may fail after a newer one has taken its id, and must not remove that
        // one.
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
    // `close` could only abort, as the entry had no tunnel yet, so one that got ready regardless
    // is closed here.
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
    // While opening there is only the attempt to abort. A lost tunnel has already closed itself
    // and just leaves the map.
    if (!tunnel) return abort.abort()
    if (!tunnel.isOpen) return
    tunnel.close()
    logger.info(`[ketrel-ssh] closed the tunnel of ${id}: ${reason}`)
  }
}
