// May the model run this Redis command without a question? Narrower than what counts as a read elsewhere: KEYS
// can stall a large server, and CONFIG GET answers with its passwords.

const READS = new Set(
  (
    'GET MGET EXISTS TYPE TTL PTTL STRLEN HGET HGETALL HKEYS HLEN HMGET LRANGE LLEN SMEMBERS SCARD ' +
    'SISMEMBER ZRANGE ZRANGEBYSCORE ZSCORE ZCARD ZCOUNT XLEN XRANGE XREVRANGE INFO DBSIZE SCAN HSCAN ' +
    'SSCAN ZSCAN COMMAND PING TIME'
  ).split(' '),
)

const READS_BY_SUBCOMMAND = new Map([
  ['CLIENT', ['LIST', 'GETNAME', 'ID', 'INFO']],
  ['MEMORY', ['USAGE', 'STATS', 'DOCTOR']],
  ['SLOWLOG', ['GET', 'LEN', 'HELP']],
  ['OBJECT', ['ENCODING', 'IDLETIME', 'FREQ', 'REFCOUNT']],
])

export function isReadOnlyRedisCommand(parts: readonly string[]): boolean {
  const [name = '', subcommand = ''] = parts.map((part) => part.toUpperCase())
  return READS.has(name) || (READS_BY_SUBCOMMAND.get(name)?.includes(subcommand) ?? false)
}
