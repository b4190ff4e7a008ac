// Tests a connection step by step, so that a failure tells how far the way is open. The steps up to TLS
// are tried here; whether the login works and the database opens only the engine's own client can tell.

import { lookup } from 'node:dns/promises'
import { isIP } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import type { Duplex } from 'node:stream'
import type { ConnectionConfig, ConnectResult } from '../../shared/connections/connection-config'
import type { ConnectionSshConfig } from '../../shared/connections/connection-ssh-config'
import type {
  ConnectDiagnosisSchema,
  ConnectStageSchema,
  ConnectTestResult,
} from '../../shared/connections/connect-test'
import {
  effectiveTlsMode,
  isUnverifiedTlsMode,
  withTunnelServername,
} from '../../shared/connections/tls-policy'
import { opensFile } from '../../shared/engines/engine-facts'
import type { SshTunnels } from './connection-services'
import { diagnose, UNKNOWN_CAUSE } from './diagnosis/diagnose'
import { openSocket } from './open-socket'
import { probeTls } from './probe-tls'
import { redisHostForm } from './ssh-unsupported-reason'

export interface StagedTest {
  readonly config: ConnectionConfig
  readonly ssh: ConnectionSshConfig | null
  readonly tunnels: SshTunnels
  /** The caller closes the tunnel of this id, also after a failure. */
  readonly tunnelId: string
  /** Logs in at once, and tries the way only when that fails or takes long, to say how far it is open. */
  readonly isQuick?: boolean
  /** Logs in with the engine's own client. Behind a tunnel it gets the tunnel's local end. */
  readonly connect: (dialled: ConnectionConfig) => Promise<TestedServer>
}

export interface TestedServer extends Pick<ConnectResult, 'serverVersion' | 'engine'> {
  /** The health of an OpenSearch cluster: green, yellow or red; null when it did not say. */
  readonly clusterStatus?: string | null | undefined
}

/** Never rejects: a failure is a result too. */
export async function runStagedTest(test: StagedTest): Promise<ConnectTestResult> {
  const { config, ssh, tunnels, tunnelId } = test
  const stages = new Stages(config, ssh !== null)
  try {
    let dialled = config
    if (ssh) {
      const { host, port } = config
      await stages.run('ssh', async () => {
        const localEnd = await tunnels.openTunnel({ id: tunnelId, ssh, host, port })
        dialled = { ...withTunnelServername(config, host), ...localEnd }
        return `${ssh.host}:${ssh.port}`
      })
    }
    const login = test.isQuick ? test.connect(dialled) : undefined
    if (!login || !(await succeedsWithin(QUICK_LOGIN_MS, login))) await tryTheWay(test, stages)
    const server = await stages.enter(config, () => login ?? test.connect(dialled))
    const { serverVersion, engine, clusterStatus } = server
    return {
      ok: true,
      serverVersion,
      engine,
      stages: stages.list,
      ...(clusterStatus === 'red' && { warning: missingShards }),
    }
  } catch (error) {
    const forwardError = ssh ? tunnels.tunnelForwardError(tunnelId) : undefined
    const failure = { error, config, ssh: ssh ?? undefined, forwardError }
    const reached = (['tls', 'tcp'] as const).find((id) => stages.isOk(id))
    const diagnosis = diagnose(failure, reached)
    if (diagnosis.field === 'database') stages.blameDatabase()
    const { cause, title, detail } = diagnosis
    const message = cause === UNKNOWN_CAUSE ? detail : `${title}. ${detail}`
    return { ok: false, message, diagnosis, stages: stages.list }
  }
}

const QUICK_LOGIN_MS = 5_000 // on a distant server it takes eight round trips

function succeedsWithin(ms: number, work: Promise<unknown>): Promise<boolean> {
  const succeeds = work.then(
    () => true,
    () => false,
  )
  return Promise.race([succeeds, pause(ms, false, { ref: false })])
}

/** Tries the steps from the name's look-up to the TLS handshake, as far as this connection has them. */
async function tryTheWay({ config, ssh, tunnels, tunnelId }: StagedTest, stages: Stages) {
  if (!stages.has('tcp')) return
  if (stages.has('dns')) await stages.run('dns', async () => (await lookup(config.host)).address)
  let socket: Duplex | undefined
  try {
    await stages.run('tcp', async () => {
      socket = ssh ? await tunnels.dialTarget(tunnelId) : await openSocket(config)
      socket.on('error', () => {}) // an error can still come while the socket is being closed
      return `port ${config.port}`
    })
    if (!stages.has('tls')) return
    await stages.run('tls', async () => {
      const protocol = await probeTls(socket!, config)
      if (!protocol) return 'not available, going on without'
      const isChecked = !isUnverifiedTlsMode(effectiveTlsMode(config))
      return isChecked ? protocol : `${protocol}, not verified`
    })
  } finally {
    socket?.destroy()
  }
}

type StageId = ConnectStageSchema['id']

const LABELS: Record<StageId, string> = {
  ssh: 'SSH tunnel',
  dns: 'Resolve host',
  tcp: 'Connect',
  tls: 'TLS handshake',
  login: 'Log in',
  database: 'Open database',
}

/** The steps of the test that apply to this connection. Those that are never reached stay skipped. */
class Stages {
  list: ConnectStageSchema[]

  constructor(config: ConnectionConfig, isTunnelled: boolean) {
    const isFile = opensFile(config.engine)
    const isOneServer = !isFile && !hasSeveralServers(config)
    const applies: Record<StageId, boolean> = {
      ssh: isTunnelled,
      dns: isOneServer && !isTunnelled && !isIP(config.host),
      tcp: isOneServer,
      tls: isOneServer && config.ssl && effectiveTlsMode(config) !== 'disable',
      login: !isFile,
      database: config.engine !== 'opensearch',
    }
    this.list = (Object.keys(LABELS) as StageId[])
      .filter((id) => applies[id])
      .map((id) => ({ id, label: LABELS[id], status: 'skipped' }))
  }

  has(id: StageId): boolean {
    return this.list.some((stage) => stage.id === id)
  }

  isOk(id: StageId): boolean {
    return this.list.some((stage) => stage.id === id && stage.status === 'ok')
  }

  /** Runs one step and times it. The step resolves to a short note on how it went. */
  async run(id: StageId, step: () => Promise<string>): Promise<void> {
    const start = performance.now()
    const elapsed = () => Math.round(performance.now() - start)
    try {
      const note = await step()
      this.#set(id, { status: 'ok', ms: elapsed(), ...(note && { note }) })
    } catch (error) {
      this.#set(id, { status: 'failed', ms: elapsed() })
      throw error
    }
  }

  /** Runs the steps "login" and "database". The client does both in one go, so they share one time. */
  async enter(
    { user, database }: ConnectionConfig,
    connect: () => Promise<TestedServer>,
  ): Promise<TestedServer> {
    let server: TestedServer | undefined
    if (user) this.#set('login', { status: 'skipped', note: user }) // the user's name is shown even if the login fails
    await this.run(this.has('login') ? 'login' : 'database', async () => {
      server = await connect()
      return this.has('login') ? (server.clusterStatus ?? user) : ''
    })
    this.#set('database', { status: 'ok', ...(database && { note: database }) })
    return server!
  }

  /** The login went well, but it led to no database. */
  blameDatabase(): void {
    const login = this.list.find(({ id }) => id === 'login')
    if (login?.status !== 'failed' || !this.has('database')) return
    this.#set('login', { status: 'ok' })
    this.#set('database', { status: 'failed' })
  }

  #set(id: StageId, outcome: Omit<ConnectStageSchema, 'id' | 'label'>): void {
    this.list = this.list.map((stage) => (stage.id === id ? { ...stage, ...outcome } : stage))
  }
}

/** Whether the connection names several servers, of which only the engine's client knows whom to ask first. */
function hasSeveralServers({ engine, host, opensearch }: ConnectionConfig): boolean {
  if (engine === 'redis') return redisHostForm(host) !== 'server'
  return engine === 'opensearch' && Boolean(opensearch?.nodes?.length)
}

const missingShards: ConnectDiagnosisSchema = {
  cause: 'cluster-red',
  title: 'The cluster is missing data',
  detail:
    'The connection works, but the cluster’s health is red: some indexes cannot be read whole.',
  fixes: ['Check whether a node is down or a disk is full.'],
  raw: 'cluster health: red',
}
