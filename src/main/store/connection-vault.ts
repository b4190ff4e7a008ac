// The saved connections and the secrets that belong to them.

import type { Database } from 'better-sqlite3'
import type { SavedConnection } from '../../shared/bridge/bridge-methods'
import { canReuseStoredPassword } from '../../shared/connections/can-reuse-stored-password'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { isUnreadTunnel } from '../../shared/settings/read-settings'
import { apiKeySecret, SshSecretField, sshSecret } from '../../shared/settings/settings-secrets'
import { logger } from '../log/logger'
import {
  type ConnectionRow,
  fromConnectionRow,
  OS_SECRET_FIELDS,
  publicOpenSearch,
  publicRedis,
  publicTls,
  toConnectionRow,
} from './connection-row'
import type { Secrets } from './secrets'
import type { Vault } from './store'

/**
 * The two omitted methods are not built here, so what createConnectionVault returns is not yet a
 * whole Vault.
 */
type Connections = Omit<Vault, 'confirmWeakSecretStorage' | 'migrateLingeringPlaintextSecrets'>

const UNREAD_TUNNEL =
  'The SSH tunnel of this connection cannot be read from the settings. Edit the connection and enter it again.'

/**
 * Maps a secret field to the boolean that takes its place in a redacted connection.
 * openSearchFlags looks up each entry of OS_SECRET_FIELDS here, so a field added there needs a
 * flag here too.
 */
const PRESENCE_FLAG = {
  apiKey: 'hasApiKey',
  awsSecretAccessKey: 'hasAwsSecretAccessKey',
  awsSessionToken: 'hasAwsSessionToken',
} as const

const sentinelSecret = (connectionId: string) => `redis:${connectionId}:sentinelPassword`

/** Deletes the stored password. It becomes empty instead of an encrypted empty text, which would need the keychain. */
export function forgetPassword(database: Database, connectionId: string): void {
  // The column is NOT NULL, so a blob of length zero stands for "no password", and
  // getFullConnection tests for that length before it decrypts. `updated_at` stays as it is, so
  // the connection keeps its place in the list.
  database
    .prepare("UPDATE connections SET password_ciphertext = x'' WHERE id = ?")
    .run(connectionId)
}

/**
 * The statements are compiled at once, so the tables `connections` and `ai_memory` must exist by
 * then: the migration has to run first.
 */
export function createConnectionVault(database: Database, secrets: Secrets): Connections {
  const selectOne = database.prepare<[string], ConnectionRow>(
    'SELECT * FROM connections WHERE id = ?',
  )
  // Of two saved in the same millisecond, the one that was added later is first.
  const selectAll = database.prepare<[], ConnectionRow>(
    'SELECT * FROM connections ORDER BY updated_at DESC, rowid DESC',
  )
  // A conflict updates the row in place. `created_at` is missing from the update list and so keeps
  // its first value, and the rowid that breaks ties in selectAll stays the same.
  const upsert = database.prepare(
    `INSERT INTO connections
       (id, name, engine, host, port, database, user, ssl, read_only, password_ciphertext, tls_json,
        extra_json, created_at, updated_at)
     VALUES
       (:id, :name, :engine, :host, :port, :database, :user, :ssl, :read_only, :password_ciphertext,
        :tls_json, :extra_json, :now, :now)
     ON CONFLICT (id) DO UPDATE SET
       name = excluded.name, engine = excluded.engine, host = excluded.host, port = excluded.port,
       database = excluded.database, user = excluded.user, ssl = excluded.ssl,
       read_only = excluded.read_only, password_ciphertext = excluded.password_ciphertext,
       tls_json = excluded.tls_json, extra_json = excluded.extra_json,
       updated_at = excluded.updated_at`,
  )
  const deleteOne = database.prepare('DELETE FROM connections WHERE id = ?')
  // `ai_memory` has no foreign key to `connections`, so its rows do not go away with the
  // connection by themselves.
  const deleteNotes = database.prepare('DELETE FROM ai_memory WHERE connection_id = ?')

  // The methods reach each other through `vault` and not through `this`, so they still work when
  // they are copied into another object or passed on alone.
  const vault: Connections = {
    listConnections: () =>
      selectAll.all().map((row) => {
        const { password: _, redis, ...config } = fromConnectionRow(row)
        return { ...config, ...(redis && { redis: publicRedis(redis) }) }
      }),

    getFullConnection: (id) => {
      const row = selectOne.get(id)
      if (!row) return null
      const config = fromConnectionRow(row)
      // Length zero is what forgetPassword leaves behind. Any other content is decrypted, and an
      // error from that goes to the caller; readSaved is the variant that catches it.
      const ciphertext = row.password_ciphertext
      return {
        ...config,
        password: ciphertext.length === 0 ? '' : secrets.decryptString(ciphertext),
        ...(config.engine === 'opensearch' && {
          opensearch: { ...savedOpenSearchSecrets(id), ...config.opensearch },
        }),
        ...(secrets.hasSecret(sentinelSecret(id)) && {
          redis: {
            ...config.redis,
            sentinelPassword: secrets.getSecret(sentinelSecret(id)) ?? undefined,
          },
        }),
      }
    },

    // The password is not decrypted for the form. It goes out blank, and saveConnection takes a
    // blank one to mean the stored one, so saving an untouched form keeps it.
    getConnectionForEdit: (id) => {
      const row = selectOne.get(id)
      return row
        ? { ...vault.redactConnectionForRenderer(fromConnectionRow(row)), password: '' }
        : null
    },

    saveConnection: (config) => {
      const row = selectOne.get(config.id)
      // Falsy for a new connection as well, which has no row. A password is then encrypted even
      // when it is blank.
      const isSameLogin = row && canReuseStoredPassword(fromConnectionRow(row), config)
      // A blank password means the stored one. It is copied as it is, since it cannot be
      // read while the keyring is locked.
      const password =
        isSameLogin && !config.password
          ? row.password_ciphertext
          : secrets.encryptString(config.password)
      // Encryption is already done at this point, so if it throws, nothing has been changed. An
      // error inside the transaction takes the written row back.
      database.transaction(() => {
        // Secrets of another login must not pass to the new one. They are deleted before the new
        // ones are written below; the other way round, the new ones would be lost.
        if (row && !isSameLogin) {
          secrets.deleteSecretsByPrefix(`os:${config.id}:`)
          secrets.deleteSecret(sentinelSecret(config.id))
        }
        upsert.run({ ...toConnectionRow(config, password), now: Date.now() })
        const { sentinelPassword } = config.redis ?? {}
        // A blank sentinel password leaves the stored one alone, and so does a blank OpenSearch
        // field in the loop below.
        if (sentinelPassword) secrets.putSecret(sentinelSecret(config.id), sentinelPassword)
        // This leaves only the callback. The transaction still commits.
        if (config.engine !== 'opensearch') return
        for (const field of OS_SECRET_FIELDS) {
          const secret = config.opensearch?.[field]
          if (secret) secrets.putSecret(`os:${config.id}:${field}`, secret)
        }
      })()
      logger.info('[ketrel] vault: saved connection', config.id, config.engine)
    },

    deleteConnection: (id) => {
      const changes = database.transaction(() => {
        // The colon at the end of the prefix matters: without it, deleting `c1` would also take
        // the secrets of `c10`.
        secrets.deleteSecretsByPrefix(`ssh:${id}:`)
        secrets.deleteSecretsByPrefix(`os:${id}:`)
        secrets.deleteSecret(sentinelSecret(id))
        deleteNotes.run(id)
        return deleteOne.run(id).changes
      })()
      logger.info(`[ketrel] vault: deleted connection ${id} changes=${changes}`)
    },

    // The copy is made from decrypted secrets, which saveConnection encrypts again under the new
    // id. The SSH tunnel and its secrets are not part of the config and are not copied here.
    duplicateConnection: (id, newId) => {
      const source = vault.getFullConnection(id)
      if (!source) return null
      const copy = { ...source, id: newId, name: `${source.name} copy` }
      vault.saveConnection(copy)
      // The presence flags are looked up by id, so this has to come after the save.
      return vault.redactConnectionForRenderer(copy)
    },

    // Whether a secret exists is asked of the store by `config.id`, not read from the given
    // config. A secret that was typed but not saved does not show in the flags.
    redactConnectionForRenderer: ({ password: _, ...config }): SavedConnection => ({
      ...config,
      ...(config.tls && { tls: publicTls(config.tls) }),
      ...(config.duckdb && { duckdb: { ...config.duckdb, attach: undefined } }),
      ...(config.engine === 'opensearch' && {
        opensearch: { ...publicOpenSearch(config.opensearch ?? {}), ...openSearchFlags(config.id) },
      }),
      ...(config.engine === 'redis' && {
        redis: {
          ...publicRedis(config.redis ?? {}),
          hasSentinelPassword: secrets.hasSecret(sentinelSecret(config.id)),
        },
      }),
    }),

    withStoredPassword: (config) => {
      const { engine } = config
      // For OpenSearch and Redis a typed password is not the end of it, since their other secrets
      // may still be blank and need the stored value.
      if (engine !== 'opensearch' && engine !== 'redis' && config.password) return config
      const saved = readSaved(config.id)
      if (!saved || !canReuseStoredPassword(saved, config)) return config
      const password = config.password || saved.password
      if (engine === 'redis' && saved.redis?.sentinelPassword) {
        const sentinelPassword = config.redis?.sentinelPassword || saved.redis.sentinelPassword
        return { ...config, password, redis: { ...config.redis, sentinelPassword } }
      }
      if (engine !== 'opensearch') return { ...config, password }
      const opensearch = { ...config.opensearch }
      // Only blank fields are filled in; what the user typed wins.
      for (const field of OS_SECRET_FIELDS) opensearch[field] ||= saved.opensearch?.[field]
      return { ...config, password, opensearch }
    },

    getFullSshConfig: (connectionId, tunnels) => {
      // `tunnels` is a plain object, so an id such as `constructor` would otherwise find an
      // inherited member.
      const tunnel = Object.hasOwn(tunnels, connectionId) ? tunnels[connectionId] : undefined
      if (!tunnel) return null
      if (isUnreadTunnel(tunnel)) throw new Error(UNREAD_TUNNEL)
      const { host, port, user, privateKeyPath = '', useAgent = false } = tunnel
      const secret = (field: SshSecretField) =>
        secrets.getSecret(sshSecret(connectionId, field)) ?? ''
      return {
        host,
        port,
        user,
        privateKeyPath,
        useAgent,
        password: secret('password'),
        privateKey: secret('privateKey'),
        passphrase: secret('passphrase'),
      }
    },

    // The OpenRouter key goes first. `??` moves on only when there is no stored value, so an empty
    // text that was stored would be returned as it is.
    getApiKey: () =>
      secrets.getSecret(apiKeySecret('openrouterApiKey')) ??
      secrets.getSecret(apiKeySecret('claudeApiKey')) ??
      '',
    clearApiKeys: () => {
      secrets.deleteSecret(apiKeySecret('openrouterApiKey'))
      secrets.deleteSecret(apiKeySecret('claudeApiKey'))
    },
    putSecret: secrets.putSecret,
    getSecret: secrets.getSecret,
    hasSecret: secrets.hasSecret,
    deleteSecret: secrets.deleteSecret,
  }
  return vault

  // Turns a failed decryption into null, so that withStoredPassword goes on with what was typed
  // instead of failing.
  function readSaved(id: string): ConnectionConfig | null {
    try {
      return vault.getFullConnection(id)
    } catch (error) {
      logger.error('[ketrel] vault: could not read saved password', id, error)
      return null
    }
  }

  // Empty secrets are left out, which lets openSearchFlags use the mere presence of a field as its
  // answer.
  function savedOpenSearchSecrets(id: string) {
    return Object.fromEntries(
      OS_SECRET_FIELDS.flatMap((field) => {
        const secret = secrets.getSecret(`os:${id}:${field}`)
        return secret ? [[field, secret]] : []
      }),
    )
  }

  function openSearchFlags(id: string) {
    const saved = savedOpenSearchSecrets(id)
    return Object.fromEntries(
      OS_SECRET_FIELDS.map((field) => [PRESENCE_FLAG[field], field in saved]),
    )
  }
}
