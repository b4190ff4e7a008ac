// What the connection form holds: texts as they are typed, for all engines at once, so that looking at
// another engine loses nothing.

import type {
  ConnectionConfig,
  ConnectionEngine,
  OpenSearchOptions,
  TlsMode,
} from '../../shared/connections/connection-config'
import { effectiveTlsMode } from '../../shared/connections/tls-policy'
import { ENGINES, opensFile } from '../../shared/engines/engine-facts'
import type {
  ConnectionTag,
  SafeModeLevel,
  SettingsShape,
  SshSettings,
} from '../../shared/settings/settings-shape'
import { formatSshAddress } from './ssh-address'

/**
 * A form is changed by building a new object, as withEngine does with a spread. The port is text
 * like its neighbours, so a half-typed one can be held, and it is compared as text too.
 */
export interface ConnectionForm {
  readonly id: string
  readonly engine: ConnectionEngine
  readonly name: string // empty: made from the address
  readonly group: string
  readonly tag: ConnectionTag | null

  readonly host: string
  readonly port: string
  readonly database: string
  readonly file: string // of SQLite and DuckDB
  readonly user: string
  readonly password: string // empty: the stored one, if there is one

  readonly tls: TlsForm
  readonly ssh: SshForm
  readonly search: SearchForm
  readonly sentinel: SentinelForm

  readonly readOnly: boolean
  readonly safeMode: SafeModeLevel | null // null: as the settings say
  readonly alwaysSafeRun: boolean | null // null: on for production
  readonly startupSql: string
  readonly connectTimeoutSeconds: number | undefined // changed in the URL, where it is rarely needed
}

/** The login for the sentinels that a Redis host may name; its user and password above are the server's. */
export interface SentinelForm {
  readonly user: string
  readonly password: string
}

/**
 * The mode 'insecure' cannot be held here, which is why formFromConnection asks effectiveTlsMode
 * for the mode instead of copying the one in the config. An empty text means that the config names
 * no such file or server.
 */
export interface TlsForm {
  readonly mode: Exclude<TlsMode, 'insecure'>
  readonly caFile: string
  readonly certFile: string
  readonly keyFile: string
  readonly servername: string
}

/**
 * For a saved tunnel the password, key text and passphrase start empty, and only the login tells
 * which kind of secret is in use.
 */
export interface SshForm {
  readonly enabled: boolean
  readonly address: string // user@host, with :port where it is not 22
  readonly login: SshLogin
  readonly password: string
  readonly keyFile: string
  readonly keyText: string
  readonly passphrase: string
}

export type SshLogin = 'agent' | 'keyFile' | 'keyText' | 'password'

/**
 * Required takes away the optional marks, so every field has a text to show. The nodes are one
 * text here, separated by commas, while the options hold them as a list.
 */
export type SearchForm = Readonly<
  Required<
    Pick<
      OpenSearchOptions,
      | 'auth'
      | 'apiKey'
      | 'awsRegion'
      | 'awsService'
      | 'awsAccessKeyId'
      | 'awsSecretAccessKey'
      | 'awsSessionToken'
      | 'pathPrefix'
    >
  > & { nodes: string }
>

/**
 * These settings are kept apart from the connection's config and are looked up by its id.
 */
export type ConnectionSettings = Pick<
  SettingsShape,
  'connectionTags' | 'connectionSafeMode' | 'connectionAlwaysSafeRun' | 'connectionSsh'
>

/** The usual settings of a newly installed server of each engine. */
const USUAL: Readonly<
  Record<ConnectionEngine, { database: string; user: string; tls: TlsForm['mode'] }>
> = {
  postgres: { database: 'postgres', user: 'postgres', tls: 'prefer' },
  mysql: { database: '', user: 'root', tls: 'prefer' },
  clickhouse: { database: 'default', user: 'default', tls: 'disable' },
  redis: { database: '0', user: '', tls: 'disable' },
  opensearch: { database: '', user: 'admin', tls: 'disable' },
  sqlite: { database: '', user: '', tls: 'disable' },
  duckdb: { database: '', user: '', tls: 'disable' },
}

/**
 * Each call draws a new id. The login comes from USUAL, so hasUsualLogin holds at once and
 * withEngine can still replace it. The objects noTunnel and plainSearch are shared between forms
 * and must not be changed in place.
 */
export function newConnectionForm(): ConnectionForm {
  return {
    id: crypto.randomUUID(),
    engine: 'postgres',
    name: '',
    group: '',
    tag: null,
    host: 'localhost',
    port: String(ENGINES.postgres.port),
    file: '',
    password: '',
    database: USUAL.postgres.database,
    user: USUAL.postgres.user,
    tls: { mode: USUAL.postgres.tls, caFile: '', certFile: '', keyFile: '', servername: '' },
    ssh: noTunnel,
    search: plainSearch,
    sentinel: { user: '', password: '' },
    readOnly: false,
    safeMode: null,
    alwaysSafeRun: null,
    startupSql: '',
    connectTimeoutSeconds: undefined,
  }
}

/** Whether nobody has changed the login that a new form begins with. */
export function hasUsualLogin({ engine, database, user, password }: ConnectionForm): boolean {
  // A new Postgres form has the user and database 'postgres' and no password, so this is true;
  // typing any password makes it false. Host, port and file have no say.
  const usual = USUAL[engine]
  return password === '' && user === usual.user && database === usual.database
}

/**
 * Joins the config with the settings stored under its id. What is absent becomes an empty text or
 * null; because ?? replaces only null and undefined, a stored false for alwaysSafeRun stays false.
 */
export function formFromConnection(
  config: ConnectionConfig,
  settings: ConnectionSettings,
): ConnectionForm {
  const { id, engine, tls } = config
  const isFile = opensFile(engine)
  // Only its host is used, to give a file engine one in case the user switches to a server; its
  // random id is dropped for that of the config.
  const fresh = newConnectionForm()
  // A file engine keeps its path in the config's database, which the form splits off:
  // '/me/shop.db' goes to file and database stays empty, while ':memory:' leaves both empty. The
  // empty database is the usual one of these engines, so withEngine can fill in that of a server.
  return {
    id,
    engine,
    name: config.name,
    group: config.group ?? '',
    tag: settings.connectionTags[id] ?? null,
    host: isFile ? fresh.host : config.host,
    port: String(isFile ? ENGINES[engine].port : config.port),
    database: isFile ? '' : config.database,
    file: isFile && config.database !== IN_MEMORY ? config.database : '',
    user: config.user,
    password: config.password,
    tls: {
      mode: effectiveTlsMode(config),
      caFile: tls?.caFile ?? '',
      certFile: tls?.certFile ?? '',
      keyFile: tls?.keyFile ?? '',
      servername: tls?.servername ?? '',
    },
    ssh: sshFormOf(settings.connectionSsh[id]),
    search: searchFormOf(config.opensearch),
    sentinel: {
      user: config.redis?.sentinelUser ?? '',
      password: config.redis?.sentinelPassword ?? '',
    },
    readOnly: config.readOnly,
    safeMode: settings.connectionSafeMode[id] ?? null,
    alwaysSafeRun: settings.connectionAlwaysSafeRun[id] ?? null,
    startupSql: config.bootstrapSql ?? '',
    connectTimeoutSeconds: config.connectTimeoutSeconds,
  }
}

export const IN_MEMORY = ':memory:'

/** Changes the engine. Fields that still hold its usual values get those of the new engine. */
export function withEngine(form: ConnectionForm, engine: ConnectionEngine): ConnectionForm {
  // From Postgres to Redis, an untouched database turns from 'postgres' to '0', the user to an
  // empty text and the TLS mode from 'prefer' to 'disable'. A database 'shop' stays. A usual value
  // that the user typed by hand cannot be told from an untouched one and changes too.
  const [before, after] = [USUAL[form.engine], USUAL[engine]]
  const port =
    form.port === String(ENGINES[form.engine].port) ? String(ENGINES[engine].port) : form.port
  // The spread comes first so that the fields below override it. Host, password, file and tunnel
  // carry over, and of the TLS settings only the mode can change, not the certificate files.
  return {
    ...form,
    engine,
    port,
    database: form.database === before.database ? after.database : form.database,
    user: form.user === before.user ? after.user : form.user,
    tls: form.tls.mode === before.tls ? { ...form.tls, mode: after.tls } : form.tls,
  }
}

const noTunnel: SshForm = {
  enabled: false,
  address: '',
  login: 'agent',
  password: '',
  keyFile: '',
  keyText: '',
  passphrase: '',
}

/**
 * A saved entry means that the tunnel is on, as there is no separate flag to read; without one the
 * form shows the tunnel switched off.
 */
function sshFormOf(saved: SshSettings | undefined): SshForm {
  if (!saved) return noTunnel
  return {
    ...noTunnel,
    enabled: true,
    address: formatSshAddress(saved),
    login: loginOf(saved),
    keyFile: saved.privateKeyPath,
  }
}

/**
 * The order decides when several are set: a stored key goes before a key file, and a key file
 * before a password. With a path and hasPassword both given, the result is 'keyFile'. An empty
 * path counts as none.
 */
function loginOf({ hasPrivateKey, privateKeyPath, hasPassword }: SshSettings): SshLogin {
  if (hasPrivateKey) return 'keyText'
  if (privateKeyPath) return 'keyFile'
  return hasPassword ? 'password' : 'agent'
}

const plainSearch: SearchForm = {
  auth: 'basic',
  apiKey: '',
  pathPrefix: '',
  nodes: '',
  awsRegion: '',
  awsService: 'es',
  awsAccessKeyId: '',
  awsSecretAccessKey: '',
  awsSessionToken: '',
}

function searchFormOf(options: OpenSearchOptions = {}): SearchForm {
  // The three flags are taken out so that they do not end up among the form's fields, and nodes
  // because it needs joining.
  const {
    nodes,
    hasApiKey: _,
    hasAwsSecretAccessKey: __,
    hasAwsSessionToken: ___,
    ...own
  } = options
  // Saved options override the defaults, so their spread must come second. The nodes ['a:9200',
  // 'b:9200'] become 'a:9200, b:9200'; no list gives an empty text.
  return { ...plainSearch, ...own, nodes: nodes?.join(', ') ?? '' }
}
