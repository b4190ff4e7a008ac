// How PostgreSQL's programs reach the server of the open session: through its tunnel, with its certificates
// and its login.

import { lookup } from 'node:dns/promises'
import { assertTlsAllowedForTag, resolveTls } from '../../shared/connections/tls-policy'
import { isSameTunnel } from '../../shared/settings/settings-secrets'
import type { AppContext } from '../app-context'
import type { RetainedSession } from '../session/database-session'
import { writeTlsFiles } from './tls-files'
import type { ToolEndpoint } from './tool-invocation'

type Parts = Pick<AppContext, 'settings' | 'vault' | 'connections'>

/** Returns the server's address and login for the programs. The caller removes the TLS files. */
export async function sessionEndpoint(
  parts: Parts,
  session: RetainedSession,
): Promise<ToolEndpoint> {
  const { config } = session
  const tls = resolveTls(config)
  assertTlsAllowedForTag(tls, parts.settings.read().connectionTags[session.id])
  const address = session.tunnelled
    ? await tunnelAddress(parts, session)
    : await ownAddress(config.host, tls?.mode === 'verify-full' ? tls.servername : undefined)
  return {
    port: config.port,
    ...address,
    user: config.user,
    password: config.password,
    tlsMode: tls?.mode ?? 'disable',
    tlsFiles: writeTlsFiles(tls),
  }
}

type Address = Pick<ToolEndpoint, 'host' | 'hostAddress'> & { readonly port?: number }

/**
 * Opens the tunnel. The program connects to its local end, and checks the certificate for
 * the name of the server behind it.
 */
async function tunnelAddress(
  { settings, vault, connections }: Parts,
  { id, config, sshServer }: RetainedSession,
): Promise<Address> {
  const { host, port, tls } = config
  const ssh = vault.getFullSshConfig(id, settings.read().connectionSsh)
  // If the settings now name another SSH server, the password could reach somebody else.
  if (!ssh || !isSameTunnel(sshServer, ssh)) {
    throw new Error('The SSH tunnel for this connection is gone — reconnect first.')
  }
  const localEnd = await connections.tunnels.openTunnel({ id, ssh, host, port })
  return { host: tls?.servername?.trim() || host, hostAddress: localEnd.host, port: localEnd.port }
}

/** A certificate may bear another name than the address that the user gave. */
async function ownAddress(host: string, certificateName: string | undefined): Promise<Address> {
  if (certificateName === undefined || certificateName === host) return { host }
  const found = await lookup(host, { all: true })
  return {
    host: found.map(() => certificateName).join(),
    hostAddress: found.map(({ address }) => address).join(),
  }
}
