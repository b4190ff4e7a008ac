// Runs the one command that waits on the server. It has a connection of its own, since everything behind it
// would wait too, and it ends after half a minute or when the user cancels.

import type { Redis } from 'ioredis'
import { withBlockLimit } from './block-limit'
import { clientOptions } from './client-options'
import { withBytes } from './command-words'
import { send } from './commands'
import type { RedisConnections } from './connections'
import { openClient } from './open-client'
import { asNumber } from './replies'

const DEADLINE_MS = 30_000
const MARGIN_MS = 2_000
const UNBLOCK_MS = 100

interface Run {
  client?: Redis
  clientId?: number | undefined
  isCancelled: boolean
}

export class BlockingCommand {
  #run: Run | undefined

  constructor(private readonly connections: RedisConnections) {}

  async run(words: readonly string[], database: number | undefined): Promise<unknown> {
    const { session, isCluster } = this.connections
    if (isCluster) {
      throw new Error('Blocking commands are not supported on cluster connections from the CLI')
    }
    if (this.#run) throw new Error('another blocking command is still running')
    const run: Run = (this.#run = { isCancelled: false })
    try {
      const { config, endpoint } = session
      run.client = await openClient(config, {
        ...clientOptions(config, endpoint, database ?? session.database),
        retryStrategy: null,
        maxRetriesPerRequest: 0,
      })
      const clientId = await send(run.client, ['CLIENT', 'ID']).catch(() => null)
      if (run.isCancelled) throw new Error('cancelled')
      run.clientId = asNumber(clientId) ?? undefined
      const [verb = '', ...args] = withBlockLimit(words, DEADLINE_MS - MARGIN_MS)
      return await inTime(send(run.client, withBytes([verb, ...args])), verb)
    } catch (error) {
      throw run.isCancelled ? new Error('cancelled', { cause: error }) : error
    } finally {
      if (this.#run === run) this.#run = undefined
      run.client?.disconnect()
    }
  }

  /** The server ends the command as if its time were over. Where it cannot be asked to, we hang up. */
  cancel(): void {
    const run = this.#run
    this.#run = undefined
    const clientId = run?.clientId
    if (clientId === undefined) return hangUp(run)
    this.connections
      .use(undefined, (other) => send(other, ['CLIENT', 'UNBLOCK', clientId]))
      .catch(() => {})
      .finally(() => setTimeout(() => hangUp(run), UNBLOCK_MS).unref())
  }

  /** Ends the command when the user disconnects. */
  end(): void {
    hangUp(this.#run)
    this.#run = undefined
  }
}

function hangUp(run: Run | undefined): void {
  if (!run) return
  run.isCancelled = true
  run.client?.disconnect()
}

async function inTime<Reply>(reply: Promise<Reply>, verb: string): Promise<Reply> {
  let timer: NodeJS.Timeout | undefined
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => {
      const seconds = DEADLINE_MS / 1_000
      const limit = 'Ketrel caps blocking commands; use a shorter timeout'
      reject(new Error(`${verb.toUpperCase()} gave up after ${seconds}s (${limit})`))
    }, DEADLINE_MS)
  })
  try {
    return await Promise.race([reply, timeout])
  } finally {
    clearTimeout(timer)
  }
}
