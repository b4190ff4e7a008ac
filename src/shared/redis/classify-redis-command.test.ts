/*
 * Two tests hold the classifier to its promises. The first feeds command lines through
 * classifyRedisCommand and compares the verdict with a table, without a server. The second asks
 * the Redis server from the test support for its own list of commands, and checks that
 * isRedisReadCommand accepts none that the server flags as a write.
 */
import { Redis } from 'ioredis'
import { expect, test } from 'vitest'
import { servers } from '../../../tests/support/servers'
import { classifyRedisCommand, isRedisReadCommand } from './classify-redis-command'

// A row holds the command, then verb, access, risk and mode joined by spaces, then a fragment of
// the reason. In "COPY replace k" the word replace is a key, since the option only counts from the
// fourth word on, so the risk stays normal.
test.each([
  ['get k', 'GET read normal shared'],
  ['KEYS *', 'KEYS read expensive shared', 'Prefer SCAN'],
  ['flushall async', 'FLUSHALL write destructive shared', 'Deletes every key in every database.'],
  ['DEL a', 'DEL write normal shared'],
  ['DEL a b', 'DEL write destructive shared', 'Deletes 2 keys.'],
  ['UNLINK user:* a', 'UNLINK write destructive shared', 'literally named user:*. Use'],
  ['CONFIG GET maxmemory', 'CONFIG GET read normal shared'],
  ['CONFIG SET maxmemory 1gb', 'CONFIG SET write destructive shared', 'live server configuration'],
  ['CONFIG', 'CONFIG write normal shared'],
  ['COMMAND', 'COMMAND read normal shared'],
  ['client setname x', 'CLIENT SETNAME write normal refuse', 'CLIENT SETNAME changes the shared'],
  ['CLIENT NO-EVICT ON', 'CLIENT NO-EVICT write normal refuse', 'changes the shared'],
  ['replconf getack', 'REPLCONF write normal refuse', 'is never answered'],
  ['SCRIPT DEBUG YES', 'SCRIPT DEBUG write normal refuse', 'changes the shared'],
  ['CLIENT UNPAUSE', 'CLIENT UNPAUSE write normal shared'],
  ['ACL LOG 10', 'ACL LOG read normal shared'],
  ['ACL LOG reset', 'ACL LOG write destructive shared', 'Resets the ACL log.'],
  ['RESTORE k 0 x', 'RESTORE write normal shared'],
  ['RESTORE k 0 x replace', 'RESTORE write destructive shared', 'overwrites the key'],
  ['COPY replace k', 'COPY write normal shared'],
  ['COPY a k DB 1 replace', 'COPY write destructive shared', 'overwrites the key'],
  ['XREAD COUNT 5 STREAMS s 0', 'XREAD read normal shared'],
  ['XREAD BLOCK 0 STREAMS s $', 'XREAD read normal blocking'],
  ['XREAD STREAMS block $', 'XREAD read normal shared'],
  ['XREADGROUP GROUP g c BLOCK 0 STREAMS s >', 'XREADGROUP write normal blocking'],
  ['BLPOP q 0', 'BLPOP write normal blocking'],
  ['SELECT 3', 'SELECT read normal select'],
  ['PSUBSCRIBE n*', 'PSUBSCRIBE read normal refuse', 'PSUBSCRIBE would turn the shared'],
  ['MONITOR', 'MONITOR read normal refuse', 'MONITOR would take over'],
  ['MULTI', 'MULTI write normal refuse', 'use EVAL for atomic scripts'],
  ['EVAL x 0', 'EVAL write destructive shared', 'Lua script'],
  ['EVAL_RO x 0', 'EVAL_RO read normal shared'],
  ['FT.DROPINDEX shop DD', 'FT.DROPINDEX write destructive shared', 'may delete more than one key'],
  ['NEW.COMMAND x', 'NEW.COMMAND write destructive shared', 'may delete more than one key'],
  ['JSON.SET k $ 1', 'JSON.SET write normal shared'],
  ['FT.TAGVALS shop colour', 'FT.TAGVALS read normal shared'],
  ['', ' read normal refuse', 'Empty command.'],
])('%s', (command, expected, reason?: string) => {
  // Splitting an empty string gives one empty word, so the verb is empty and the expected text of
  // the last row starts with a space.
  const verdict = classifyRedisCommand(command.split(' '))
  const { verb, access, risk, mode } = verdict
  expect([verb, access, risk, mode].join(' ')).toBe(expected)
  // A row without a fragment also demands that no reason is given.
  if (reason === undefined) expect(verdict).not.toHaveProperty('reason')
  else expect(verdict.reason).toContain(reason)
})

test('nothing that the server knows as a write counts as a read', async () => {
  const { host, port, password } = servers.redis
  const redis = new Redis({ host, port, password })
  try {
    type Command = [name: string, arity: number, flags: string[], ...rest: unknown[]]
    const commands = (await redis.call('COMMAND')) as Command[]
    // Element 9 of an entry lists its subcommands in the same shape. Servers before Redis 7 send
    // shorter entries, hence the fallback to an empty list.
    const all = commands.flatMap((command) => [command, ...((command[9] ?? []) as Command[])])
    const writes = all.filter(([, , flags]) => flags.includes('write')).map(([name]) => name)
    // Without this floor, an empty or misread reply would let the next check pass with nothing
    // tested.
    expect(writes.length).toBeGreaterThan(80)
    // The server names a subcommand like "xgroup|create", which must become two words for the
    // classifier. A failure prints the offending names. Reads classified as writes go unnoticed
    // here.
    expect(writes.filter((name) => isRedisReadCommand(name.split('|')))).toEqual([])
  } finally {
    // Runs after a failed check too, as an open connection could keep the test process alive.
    redis.disconnect()
  }
})
