// The saved PostgreSQL connections that a DuckDB session reads beside its files. They carry passwords,
// so they are put together here, from ids alone, and never come from the page.

import type { ConnectionConfig, DuckdbAttach } from '../../shared/connections/connection-config'
import {
  assertTlsAllowedForTag,
  effectiveTlsMode,
  resolveTls,
} from '../../shared/connections/tls-policy'
import { attachAlias } from '../../shared/data-files/data-file-names'
import type { SettingsStore, Vault } from '../store/store'

/**
 * Names only the reading methods, so nothing here can change the settings or the vault.
 */
interface Sources {
  readonly settings: Pick<SettingsStore, 'read'>
  readonly vault: Pick<Vault, 'getFullConnection' | 'getFullSshConfig'>
}

/** Throws for the first that cannot be attached. */
export function buildDuckdbAttachments(
  connectionIds: readonly string[],
  { settings, vault }: Sources,
): DuckdbAttach[] {
  // Read once, so that all connections are judged by the same settings.
  const { connectionSsh, connectionTags } = settings.read()
  const attachments: DuckdbAttach[] = []
  for (const id of connectionIds) {
    const saved = vault.getFullConnection(id)
    if (!saved) throw new Error('That Postgres connection no longer exists.')
    if (saved.engine !== 'postgres') {
      throw new Error(`${saved.name}: only Postgres connections can be attached.`)
    }
    // DuckDB gets the saved host and port and dials them itself, so it would bypass the tunnel.
    if (vault.getFullSshConfig(id, connectionSsh)) {
      throw new Error(
        `${saved.name} connects through an SSH tunnel, which cannot be attached to a DuckDB ` +
          'session. Connect to it directly or open it on its own.',
      )
    }
    assertTlsAllowedForTag(resolveTls(saved), connectionTags[id])
    // Names may repeat: three connections called `Prod DB` become `pg_Prod_DB`, `pg_Prod_DB_2` and
    // `pg_Prod_DB_3`, in the order of their ids.
    const taken = attachments.map(({ alias }) => alias)
    attachments.push(attachment(saved, attachAlias(saved.name, taken)))
  }
  return attachments
}

function attachment(saved: ConnectionConfig, alias: string): DuckdbAttach {
  const { host, port, database, user, password, tls } = saved
  const sslmode = effectiveTlsMode(saved)
  // The CA file goes along only with a mode that verifies. Given a root certificate, libpq treats
  // `require` like `verify-ca`, and would check a certificate that the user chose not to have
  // checked.
  const verifies = sslmode === 'verify-ca' || sslmode === 'verify-full'
  return {
    alias,
    host,
    port,
    user,
    password,
    sslmode,
    database: database || 'postgres',
    ...(verifies && tls?.caFile && { sslrootcert: tls.caFile }),
  }
}
