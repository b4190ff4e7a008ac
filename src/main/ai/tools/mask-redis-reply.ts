// Masks what Redis answers a model. The values come without names, so those are taken from the command, or from
// the list itself where it holds the fields of a hash or of a stream's entry. The name of the key counts as well:
// the fields of `user:passwords` are the users.

type MaskNamed = (name: string, value: unknown) => unknown

const CLIENT_IN_SLOWLOG = 4 // after the entry's number, time, duration and command
const CLIENT_ADDRESS = /\b(l?addr)=(\S+)/g

export function maskRedisReply(
  [command = '', key = '', ...fields]: readonly string[],
  reply: unknown,
  mask: MaskNamed,
): unknown {
  const maskField = (field: string, value: unknown) => mask(key, mask(field, value))
  const byName = (names: readonly string[]) =>
    listOr(reply, (values) => values.map((value, index) => maskField(names[index] ?? '', value)))
  /** Masks a list in which each value follows its name. */
  const byField = (list: unknown) =>
    listOr(list, (items) =>
      items.map((item, index) =>
        index % 2 === 0 ? item : maskField(String(items[index - 1]), item),
      ),
    )
  switch (command.toUpperCase()) {
    case 'GET':
    case 'LRANGE':
    case 'SMEMBERS':
    case 'ZRANGE':
    case 'ZRANGEBYSCORE':
      return mask(key, reply)
    case 'SSCAN':
    case 'ZSCAN':
      return listOr(reply, ([cursor, found]) => [cursor, mask(key, found)])
    case 'MGET':
      return listOr(reply, (values) =>
        values.map((value, index) => mask([key, ...fields][index] ?? '', value)),
      )
    case 'HGET':
      return maskField(fields[0] ?? '', reply)
    case 'HMGET':
      return byName(fields)
    case 'HGETALL':
      return byField(reply)
    case 'HSCAN':
      return listOr(reply, ([cursor, found]) => [cursor, byField(found)])
    case 'XRANGE':
    case 'XREVRANGE':
      return listOr(reply, (entries) =>
        entries.map((entry) => listOr(entry, ([id, found]) => [id, byField(found)])),
      )
    case 'SLOWLOG':
      return listOr(reply, (entries) =>
        entries.map((entry) =>
          listOr(entry, (parts) =>
            parts.map((part, index) => {
              if (Array.isArray(part)) return asCommand(part)
              return index === CLIENT_IN_SLOWLOG ? mask('ip', part) : part
            }),
          ),
        ),
      )
    case 'CLIENT':
      return mask(
        '',
        typeof reply === 'string' ? reply.replace(CLIENT_ADDRESS, maskAddress) : reply,
      )
    default:
      return mask('', reply)
  }

  /**
   * Masks the values in a command that the reply quotes: `SET token x`, `HSET user name
   * Ada password x`, `AUTH user x`.
   */
  function asCommand(words: readonly unknown[]): unknown[] {
    const isLogin = /^(?:auth|hello|acl|config|migrate)$/i.test(String(words[0]))
    return words.map((word, index) => {
      if (index === 0) return word
      if (isLogin) return mask('password', word)
      const masked = mask(String(words[index - 1]), word)
      return index > 1 ? mask(String(words[1]), masked) : masked
    })
  }

  function maskAddress(_: string, name: string, address: string): string {
    return `${name}=${String(mask('ip', address))}`
  }

  function listOr(value: unknown, change: (list: readonly unknown[]) => unknown): unknown {
    return Array.isArray(value) ? change(value) : mask('', value)
  }
}
