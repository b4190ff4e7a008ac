// Runs a command that the user typed. Those that would disturb the shared connections are refused, and on a
// cluster a command without a key has to be told where to run.

import { classifyRedisCommand } from '../../shared/redis/classify-redis-command'
import type { RedisCommandResult } from '../../shared/redis/records'
import type { BlockingCommand } from './blocking-command'
import { cliReply } from './cli-reply'
import { send } from './commands'
import { nodeId, type RedisConnections } from './connections'
import { ReadOnlyError } from './read-only-error'

type CommandWords = readonly [name: string, ...args: string[]]

// Each node only tells of changes to its own keys, and has to be told to.
const OF_ALL_NODES = /^(flushall|flushdb|config set notify-keyspace-events)\b/i

export async function runCommand(
  connections: RedisConnections,
  blocking: BlockingCommand,
  words: readonly string[],
  database: number | undefined,
): Promise<RedisCommandResult> {
  const [name, ...args] = words
  if (name === undefined) throw new Error('empty command')
  const { verb, access, mode, reason } = classifyRedisCommand(words)
  if (mode === 'refuse') throw new Error(reason ?? `${verb} is not supported here`)
  if (access === 'write' && connections.session.config.readOnly) {
    throw new ReadOnlyError(`${verb} (a write command)`)
  }
  const start = performance.now()
  const reply = await {
    select: () => openDatabase(connections, args),
    blocking: () => blocking.run(words, database),
    shared: () => runShared(connections, [name, ...args], database),
  }[mode]()
  return {
    command: name.toUpperCase(),
    args,
    reply: cliReply(reply),
    durationMs: performance.now() - start,
  }
}

/** The connection of each database stays where it is: the caller names the new one from now on. */
async function openDatabase(connections: RedisConnections, args: readonly string[]) {
  if (args.length !== 1 || !/^\d+$/.test(args[0]!)) {
    throw new Error("ERR wrong number of arguments for 'select' command")
  }
  await connections.use(Number(args[0]), (client) => send(client, ['PING']))
  return Buffer.from('OK')
}

async function runShared(
  connections: RedisConnections,
  command: CommandWords,
  database: number | undefined,
): Promise<unknown> {
  const anywhere = () => connections.use(database, (client) => send(client, command))
  if (!connections.isCluster || (await hasKeys(command))) return anywhere()
  if (OF_ALL_NODES.test(command.join(' '))) {
    return runOnAllNodes(connections, command, database)
  }
  // Of the same node each time: what it numbers, such as its clients, means nothing to the others.
  return connections
    .useFirstNode(database, (node) => send(node, command))
    .catch((error: Error) => {
      // A module's command with a key that we do not recognise. The server has not run it.
      if (/^(MOVED|ASK) /.test(error.message)) return anywhere()
      throw error
    })
}

async function runOnAllNodes(
  connections: RedisConnections,
  command: CommandWords,
  database: number | undefined,
): Promise<unknown> {
  connections.requireDatabase(database)
  return connections.useNodes(database, async (nodes) => {
    const outcomes = await Promise.allSettled(nodes.map((node) => send(node, command)))
    const failures = outcomes.flatMap((outcome, index) =>
      outcome.status === 'rejected'
        ? [`${nodeId(nodes[index]!)}: ${(outcome.reason as Error).message}`]
        : [],
    )
    if (failures.length === 0) return (outcomes[0] as PromiseFulfilledResult<unknown>).value
    const done = nodes.length - failures.length
    throw new Error(`${done} of ${nodes.length} nodes ran it. ${failures.join('; ')}`)
  })
}

async function hasKeys([name, ...args]: CommandWords): Promise<boolean> {
  const { Command } = await import('ioredis')
  try {
    return new Command(name.toLowerCase(), args).getKeys().length > 0
  } catch {
    return false // misspelt, as the server will say
  }
}
