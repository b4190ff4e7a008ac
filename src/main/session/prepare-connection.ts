// From a connection as it is saved to one that the worker can open: its TLS files are read, the saved
// connections it attaches are filled in, and its SSH tunnel is open. The same for the session in use and
// for short side sessions.

import { isAbsolute } from 'node:path'
import { files } from '../../desktop/files/in-file-process'
import { SilentError } from '../../desktop/files/still-working'
import type { ConnectionConfig, ConnectionTls } from '../../shared/connections/connection-config'
import type { ConnectionSshConfig } from '../../shared/connections/connection-ssh-config'
import {
  assertTlsAllowedForTag,
  resolveTls,
  withTunnelServername,
} from '../../shared/connections/tls-policy'
import { opensFile } from '../../shared/engines/engine-facts'
import { errorWithCode, type ErrorCode } from '../../shared/errors/error-code'
import { errorText } from '../../shared/errors/error-text'
import type { SettingsShape } from '../../shared/settings/settings-shape'
import type { ConnectionServices } from '../connections/connection-services'

export interface PreparedConnection {
  /** The connection with its own host and port. */
  readonly config: ConnectionConfig
  /** What the worker dials: the tunnel's local end, where there is one. */
  readonly dialled: ConnectionConfig
  readonly tunnelled: boolean
}

interface Preparation {
  readonly config: ConnectionConfig
  readonly settings: SettingsShape
  readonly ssh: ConnectionSshConfig | null
  /** The tunnel is kept under this name; whoever gives it closes the tunnel, also after a failure. */
  readonly tunnelId: string
}

export async function prepareConnection(
  connections: ConnectionServices,
  { config: saved, settings, ssh, tunnelId }: Preparation,
): Promise<PreparedConnection> {
  assertTlsAllowedForTag(resolveTls(saved), settings.connectionTags[saved.id])
  await assertFilesAnswer(saved)
  const config = withAttachments(connections, await withTlsFiles(saved))
  if (!ssh) return { config, dialled: config, tunnelled: false }

  const refusal = connections.sshUnsupportedReason(config)
  if (refusal) throw new Error(refusal)
  const { host, port } = config
  const localEnd = await connections.tunnels.openTunnel({ id: tunnelId, ssh, host, port })
  const named = withTunnelServername(config, host)
  return { config: named, dialled: { ...named, ...localEnd }, tunnelled: true }
}

/** The worker would wait for a drive that doesn't answer, and all other connections with it. */
async function assertFilesAnswer({ engine, database, duckdb }: ConnectionConfig): Promise<void> {
  if (!opensFile(engine)) return
  const paths = [database, ...(duckdb?.files ?? [])].filter((path) => isAbsolute(path))
  const found = await files.lookUp(paths)
  const silent = paths.find((_path, index) => found[index] === null)
  if (silent !== undefined) throw new SilentError(silent)
}

/** Returns the connection with the text of its TLS files. */
export async function withTlsFiles(config: ConnectionConfig): Promise<ConnectionConfig> {
  const { ssl, tls } = config
  if (!ssl || !tls) return config
  const [ca, cert, key] = await Promise.all([
    readTlsFile('CA', tls.caFile, 'TLS_CA_UNREADABLE'),
    readTlsFile('client certificate', tls.certFile, 'TLS_CERTIFICATE_UNREADABLE'),
    readTlsFile('client key', tls.keyFile, 'TLS_KEY_UNREADABLE'),
  ])
  const texts: Partial<ConnectionTls> = {
    ...(ca !== undefined && { ca }),
    ...(cert !== undefined && { cert }),
    ...(key !== undefined && { key }),
  }
  return { ...config, tls: { ...tls, ...texts } }
}

async function readTlsFile(
  what: string,
  path: string | undefined,
  code: ErrorCode,
): Promise<string | undefined> {
  if (!path?.trim()) return undefined
  try {
    return await files.readText(path)
  } catch (cause) {
    const reason = errorText(cause)
    const message = `Could not read the TLS ${what} file ${path}: ${reason}`
    throw errorWithCode(code, message, { cause })
  }
}

function withAttachments(
  connections: ConnectionServices,
  config: ConnectionConfig,
): ConnectionConfig {
  const { duckdb } = config
  if (config.engine !== 'duckdb' || !duckdb?.attachConnectionIds?.length) return config
  const { files, installPostgresExtension, installExcelExtension } = duckdb
  const attach = connections.buildDuckdbAttachments(duckdb.attachConnectionIds)
  return {
    ...config,
    duckdb: { files, installPostgresExtension, installExcelExtension, attach },
  }
}
