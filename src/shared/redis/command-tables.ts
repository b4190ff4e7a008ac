// What is known about Redis commands. A command that no table names counts as a write, so that a
// command of a newer server can never slip past a read-only connection.

/** Commands that only read, by what they read from. */
export const READ_COMMANDS: ReadonlySet<string> = new Set(
  Object.values({
    stringsAndKeys: `
      GET MGET GETRANGE SUBSTR STRLEN EXISTS TYPE TTL PTTL EXPIRETIME PEXPIRETIME DUMP RANDOMKEY
      KEYS SCAN DBSIZE LCS SORT_RO`,
    bitmaps: 'BITCOUNT BITPOS GETBIT BITFIELD_RO PFCOUNT',
    hashes: `
      HGET HMGET HGETALL HKEYS HVALS HLEN HEXISTS HSTRLEN HSCAN HRANDFIELD HTTL HPTTL HEXPIRETIME
      HPEXPIRETIME`,
    lists: 'LRANGE LLEN LINDEX LPOS',
    sets: `
      SMEMBERS SCARD SISMEMBER SMISMEMBER SRANDMEMBER SSCAN SINTER SUNION SDIFF SINTERCARD`,
    sortedSets: `
      ZRANGE ZRANGEBYSCORE ZRANGEBYLEX ZREVRANGE ZREVRANGEBYSCORE ZREVRANGEBYLEX ZSCORE ZMSCORE
      ZCARD ZCOUNT ZLEXCOUNT ZRANK ZREVRANK ZSCAN ZRANDMEMBER ZINTER ZUNION ZDIFF ZINTERCARD`,
    streams: 'XLEN XRANGE XREVRANGE XREAD XPENDING',
    geo: 'GEOPOS GEODIST GEOHASH GEORADIUS_RO GEORADIUSBYMEMBER_RO GEOSEARCH',
    serverAndScripts: 'INFO PING ECHO TIME LASTSAVE ROLE EVAL_RO EVALSHA_RO FCALL_RO',
    json: `
      JSON.GET JSON.MGET JSON.TYPE JSON.STRLEN JSON.ARRLEN JSON.ARRINDEX JSON.OBJKEYS JSON.OBJLEN
      JSON.RESP JSON.DEBUG`,
    search: `
      FT.SEARCH FT.INFO FT._LIST FT.AGGREGATE FT.EXPLAIN FT.EXPLAINCLI FT.PROFILE FT.TAGVALS FT.SPELLCHECK
      FT.DICTDUMP FT.SYNDUMP FT.SUGGET FT.SUGLEN`,
    timeSeries: 'TS.GET TS.RANGE TS.REVRANGE TS.MGET TS.MRANGE TS.MREVRANGE TS.INFO TS.QUERYINDEX',
    probabilistic: `
      BF.EXISTS BF.MEXISTS BF.INFO BF.CARD CF.EXISTS CF.MEXISTS CF.INFO CF.COUNT CMS.QUERY
      CMS.INFO TOPK.QUERY TOPK.LIST TOPK.INFO TDIGEST.QUANTILE TDIGEST.CDF TDIGEST.RANK TDIGEST.REVRANK
      TDIGEST.BYRANK TDIGEST.BYREVRANK TDIGEST.MIN TDIGEST.MAX TDIGEST.TRIMMED_MEAN TDIGEST.INFO`,
  }).flatMap((names) => names.trim().split(/\s+/)),
)

/**
 * Commands of modules that only add something, or change the key that they name. Others may delete many, as
 * FT.DROPINDEX does with DD.
 */
export const MODULE_WRITES: ReadonlySet<string> = new Set(
  `
  JSON.SET JSON.MSET JSON.MERGE JSON.DEL JSON.FORGET JSON.CLEAR JSON.TOGGLE JSON.NUMINCRBY JSON.NUMMULTBY
  JSON.STRAPPEND JSON.ARRAPPEND JSON.ARRINSERT JSON.ARRPOP JSON.ARRTRIM
  FT.CREATE FT.ALTER FT.ALIASADD FT.ALIASUPDATE FT.ALIASDEL FT.DICTADD FT.DICTDEL FT.SUGADD FT.SUGDEL FT.SYNUPDATE
  FT.CURSOR TS.CREATE TS.ALTER TS.ADD TS.MADD TS.INCRBY TS.DECRBY TS.DEL TS.CREATERULE TS.DELETERULE
  BF.RESERVE BF.ADD BF.MADD BF.INSERT BF.SCANDUMP BF.LOADCHUNK CF.RESERVE CF.ADD CF.ADDNX CF.INSERT CF.INSERTNX
  CF.DEL CF.SCANDUMP CF.LOADCHUNK CMS.INITBYDIM CMS.INITBYPROB CMS.INCRBY CMS.MERGE TOPK.RESERVE TOPK.ADD
  TOPK.INCRBY TDIGEST.CREATE TDIGEST.ADD TDIGEST.MERGE TDIGEST.RESET`
    .trim()
    .split(/\s+/),
)

/** For commands whose second word picks the operation: the second words that only read. */
export const READ_SUBCOMMANDS: ReadonlyMap<string, ReadonlySet<string>> = new Map(
  Object.entries({
    OBJECT: ['ENCODING', 'IDLETIME', 'FREQ', 'REFCOUNT', 'HELP'],
    MEMORY: ['USAGE', 'STATS', 'DOCTOR', 'MALLOC-STATS', 'HELP'],
    CONFIG: ['GET', 'HELP'],
    CLIENT: ['LIST', 'INFO', 'GETNAME', 'ID', 'HELP', 'GETREDIR', 'TRACKINGINFO'],
    SLOWLOG: ['GET', 'LEN', 'HELP'],
    LATENCY: ['LATEST', 'HISTORY', 'DOCTOR', 'GRAPH', 'HISTOGRAM', 'HELP'],
    PUBSUB: ['CHANNELS', 'NUMSUB', 'NUMPAT', 'SHARDCHANNELS', 'SHARDNUMSUB', 'HELP'],
    CLUSTER: [
      'INFO',
      'NODES',
      'SLOTS',
      'SHARDS',
      'KEYSLOT',
      'COUNTKEYSINSLOT',
      'GETKEYSINSLOT',
      'MYID',
      'MYSHARDID',
      'LINKS',
      'REPLICAS',
      'SLAVES',
      'COUNT-FAILURE-REPORTS',
      'HELP',
    ],
    ACL: ['WHOAMI', 'LIST', 'USERS', 'CAT', 'GETUSER', 'LOG', 'DRYRUN', 'HELP'],
    SCRIPT: ['EXISTS', 'HELP'],
    FUNCTION: ['LIST', 'STATS', 'DUMP', 'HELP'],
    MODULE: ['LIST', 'HELP'],
    XINFO: ['STREAM', 'GROUPS', 'CONSUMERS', 'HELP'],
    COMMAND: ['', 'COUNT', 'DOCS', 'GETKEYS', 'GETKEYSANDFLAGS', 'INFO', 'LIST', 'HELP'],
  }).map(([container, words]) => [container, new Set(words)]),
)

/** Commands that would change the one connection that all Redis views share, and why not. */
export const CONNECTION_STATE_VERBS: ReadonlyMap<string, string> = new Map([
  [
    'MULTI',
    "Transactions would queue every other view's commands on the shared connection — use EVAL for atomic scripts.",
  ],
  ['EXEC', 'Transactions are not supported in the CLI.'],
  ['DISCARD', 'Transactions are not supported in the CLI.'],
  ['WATCH', 'WATCH is not supported on the shared connection.'],
  ['UNWATCH', 'WATCH is not supported on the shared connection.'],
  ['READONLY', 'READONLY changes the state of the shared connection (cluster replica reads).'],
  ['READWRITE', 'READWRITE changes the state of the shared connection (cluster replica reads).'],
  ['SYNC', 'SYNC turns the shared connection into a replication stream and never returns.'],
  ['PSYNC', 'PSYNC turns the shared connection into a replication stream and never returns.'],
  ['REPLCONF', 'REPLCONF is never answered, and every later reply would go to the wrong view.'],
  ['ASKING', 'ASKING would change the next command of whichever view shares the connection.'],
  ['HELLO', 'HELLO switches the protocol of the shared connection; Ketrel speaks RESP2.'],
  ['AUTH', 'AUTH would change the user of the shared connection — edit the connection instead.'],
  ['RESET', 'RESET would reset the shared connection.'],
  ['QUIT', 'QUIT would close the shared connection — use Disconnect instead.'],
  ['UNSUBSCRIBE', 'The CLI never subscribes — use the Pub/sub view.'],
  ['PUNSUBSCRIBE', 'The CLI never subscribes — use the Pub/sub view.'],
  ['SUNSUBSCRIBE', 'The CLI never subscribes — use the Pub/sub view.'],
])

/** Commands, or commands with their second word, that ask before they run, and the reason shown. */
export const DESTRUCTIVE: ReadonlyMap<string, string> = new Map([
  ['EVAL', 'Runs a Lua script, which can read or write anything on the server.'],
  ['EVALSHA', 'Runs a cached Lua script, which can read or write anything on the server.'],
  ['FCALL', 'Calls a server-side function, which can read or write anything on the server.'],
  ['FUNCTION LOAD', 'Loads a function library that can later run with full access (FCALL).'],
  ['SCRIPT LOAD', 'Loads a Lua script that can later run with full access (EVALSHA).'],
  ['FLUSHALL', 'Deletes every key in every database.'],
  ['FLUSHDB', 'Deletes every key in the current database.'],
  ['SHUTDOWN', 'Stops the Redis server.'],
  ['DEBUG', 'DEBUG can crash, block or corrupt the server.'],
  ['CONFIG SET', 'Changes the live server configuration.'],
  ['CONFIG RESETSTAT', 'Resets server statistics.'],
  ['CONFIG REWRITE', 'Rewrites redis.conf on the server.'],
  ['SCRIPT FLUSH', 'Removes every cached Lua script.'],
  ['SCRIPT KILL', 'Kills the running Lua script.'],
  ['FUNCTION FLUSH', 'Deletes every function library.'],
  ['FUNCTION DELETE', 'Deletes a function library.'],
  ['FUNCTION RESTORE', 'Replaces function libraries.'],
  ['FUNCTION KILL', 'Kills the running function.'],
  ['CLIENT KILL', 'Disconnects clients.'],
  ['CLIENT PAUSE', 'Pauses all clients.'],
  ['SLAVEOF', 'Changes replication — the server may drop its data.'],
  ['REPLICAOF', 'Changes replication — the server may drop its data.'],
  ['FAILOVER', 'Starts a failover.'],
  ['CLUSTER RESET', 'Resets the cluster node.'],
  ['CLUSTER FAILOVER', 'Starts a cluster failover.'],
  ['CLUSTER FORGET', 'Removes a node from the cluster.'],
  ['CLUSTER FLUSHSLOTS', 'Drops slot ownership.'],
  ['CLUSTER DELSLOTS', 'Drops slot ownership.'],
  ['CLUSTER DELSLOTSRANGE', 'Drops slot ownership.'],
  ['CLUSTER SETSLOT', 'Changes slot ownership.'],
  ['ACL SETUSER', 'Changes users and permissions.'],
  ['ACL DELUSER', 'Deletes users.'],
  ['ACL LOAD', 'Reloads users from the ACL file.'],
  ['ACL SAVE', 'Rewrites the ACL file.'],
  ['ACL LOG', 'Resets the ACL log.'],
  ['MIGRATE', 'Moves keys to another server.'],
  ['SWAPDB', 'Swaps two whole databases.'],
  ['SLOWLOG RESET', 'Clears the slow log.'],
  ['LATENCY RESET', 'Clears latency samples.'],
  ['MEMORY PURGE', 'Asks the allocator to release memory.'],
  ['SAVE', 'SAVE blocks the whole server while it writes the RDB file.'],
  ['BGSAVE', 'Forks the server to write an RDB file.'],
  ['BGREWRITEAOF', 'Forks the server to rewrite the AOF.'],
  ['MODULE LOAD', 'Loads a server module.'],
  ['MODULE LOADEX', 'Loads a server module.'],
  ['MODULE UNLOAD', 'Unloads a server module.'],
])

/** Commands that turn their connection into a stream of messages. */
export const SUBSCRIBER_VERBS: ReadonlySet<string> = new Set([
  'SUBSCRIBE',
  'PSUBSCRIBE',
  'SSUBSCRIBE',
  'MONITOR',
])

/** Commands that may wait on the server, and would hold up everything else on their connection. */
export const BLOCKING_VERBS: ReadonlySet<string> = new Set([
  'BLPOP',
  'BRPOP',
  'BRPOPLPUSH',
  'BLMOVE',
  'BLMPOP',
  'BZPOPMIN',
  'BZPOPMAX',
  'BZMPOP',
  'WAIT',
  'WAITAOF',
])
