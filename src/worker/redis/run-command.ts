// Runs a command that the user typed. Those that would disturb the shared connections are refused, and on a
// cluster a command without a key has to be told where to run.

import type { Redis } from 'ioredis'
import { classifyRedisCommand } from '../../shared/redis/classify-redis-command'
import type { RedisCommandResult } from '../../shared/redis/records'
import type { BlockingCommand } from './blocking-command'
import { cliReply } from './cli-reply'
import { withBytes, type CommandWords } from './command-words'
import { isLost, send, type Word } from './commands'
import type { RedisConnections } from './connections'
import { isScriptKill, killScript } from './kill-script'
import { nodeId } from './node-state'
import { ReadOnlyError } from './read-only-error'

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
  let node: string | undefined
  const onNode = (id: string) => void (node = id)
  const reply = await {
    select: () => openDatabase(connections, args),
    blocking: () => blocking.run(words, database),
    shared: () =>
      isScriptKill(words)
        ? killScript(connections, [name, ...args])
        : runShared(connections, [name, ...args], { database, access, onNode }),
  }[mode]()
  return {
    command: name.toUpperCase(),
    args,
    reply: cliReply(reply),
    durationMs: performance.now() - start,
    ...(node !== undefined && { node }),
  }
}

/**
 * Checks that a database can be opened. Nothing else changes here: the page names the database with each
 * command.
 */
async function openDatabase(connections: RedisConnections, args: readonly string[]) {
  if (args.length !== 1 || !/^\d+$/.test(args[0]!)) {
    throw new Error("ERR wrong number of arguments for 'select' command")
  }
  await connections.use(Number(args[0]), (client) => send(client, ['PING']))
  return Buffer.from('OK')
}

interface SharedOptions {
  readonly database: number | undefined
  readonly access: 'read' | 'write'
  readonly onNode: (id: string) => void // called with the node's id when a single node of a cluster has answered
}

async function runShared(
  connections: RedisConnections,
  command: CommandWords,
  { database, access, onNode }: SharedOptions,
): Promise<unknown> {
  const isChange = access === 'write'
  const key = connections.isCluster ? await firstKey(command) : undefined
  const anywhere = () =>
    connections.use(database, (client) => send(client, withBytes(command)), {
      isChange,
      isTyped: true,
      key,
    })
  if (!connections.isCluster || key !== undefined) return anywhere()
  const forOthers = commandForOthers(command)
  if (forOthers) return runOnAllNodes(connections, database, command, forOthers)
  // A change and CLIENT always go to the same node: the numbers of its clients, for example, mean nothing
  // to the others. Any other question goes to the next node while that one is down.
  const isOfOneNode = isChange || /^client$/i.test(command[0])
  const run = async (node: Redis) => {
    const reply = await send(node, withBytes(command))
    onNode(nodeId(node))
    return reply
  }
  const answer = isOfOneNode
    ? connections.useFirstNode(database, run)
    : connections.useLiveNodes(database, ([first]) => run(first!))
  return answer.catch((error: Error) => {
    // A module's command with a key that we do not recognise. The server has not run it.
    if (/^(MOVED|ASK) /.test(error.message)) return anywhere()
    throw error
  })
}

/** What the other nodes have to run as well; undefined where the command is a matter of one server. */
function commandForOthers(command: CommandWords): CommandWords | undefined {
  const [name, ...args] = command
  if (isFlush(command)) return command
  if (!/^config set$/i.test(`${name} ${args[0]}`)) return undefined
  const position = args.findIndex(
    (word, index) => index % 2 === 1 && word.toLowerCase() === 'notify-keyspace-events',
  )
  return position === -1 ? undefined : ['CONFIG', 'SET', ...args.slice(position, position + 2)]
}

function isFlush([name]: CommandWords): boolean {
  return /^flush(all|db)$/i.test(name)
}

async function runOnAllNodes(
  connections: RedisConnections,
  database: number | undefined,
  command: CommandWords,
  forOthers: CommandWords,
): Promise<unknown> {
  connections.requireDatabase(database)
  return connections.useNodes(database, async ([first, ...masters]) => {
    // A replica may become a master, and then has to tell of changes to its keys too.
    const others = isFlush(command) ? masters : [...masters, ...connections.replicas]
    const nodes = [first!, ...others]
    const outcomes = await Promise.allSettled(
      nodes.map((node) => send(node, node === first ? command : forOthers)),
    )
    const failures = outcomes.flatMap((outcome, index) =>
      outcome.status === 'rejected'
        ? [{ id: nodeId(nodes[index]!), reason: outcome.reason as Error }]
        : [],
    )
    if (failures.length === 0) return (outcomes[0] as PromiseFulfilledResult<unknown>).value
    const done = nodes.length - failures.length
    if (done === 0 && failures.every(({ reason }) => isLost(reason))) throw failures[0]!.reason
    // The message must not read like a lost connection, since the one to the cluster still works.
    const reasons = failures.map(
      ({ id, reason }) => `${id}: ${isLost(reason) ? 'does not answer' : reason.message}`,
    )
    throw new Error(`${done} of ${nodes.length} nodes ran it. ${reasons.join('; ')}`)
  })
}

async function firstKey(command: CommandWords): Promise<Word | undefined> {
  const [name, ...args] = withBytes(command)
  const { Command } = await import('ioredis')
  try {
    return new Command(name.toLowerCase(), [...args]).getKeys()[0]
  } catch {
    return undefined // misspelt, as the server will say
  }
}
