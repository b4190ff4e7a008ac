// Masks what Redis answers a model. The values come without names, so those are taken from the command, or from
// the list itself where it holds the fields of a hash.

type MaskNamed = (name: string, value: unknown) => unknown

export function maskRedisReply(
  [command = '', key = '', ...fields]: readonly string[],
  reply: unknown,
  mask: MaskNamed,
): unknown {
  const byName = (names: readonly string[]) =>
    listOr(reply, (values) => values.map((value, index) => mask(names[index] ?? '', value)))
  const byField = (list: unknown) =>
    listOr(list, (items) =>
      items.map((item, index) => (index % 2 === 0 ? item : mask(String(items[index - 1]), item))),
    )
  switch (command.toUpperCase()) {
    case 'GET':
      return mask(key, reply)
    case 'MGET':
      return byName([key, ...fields])
    case 'HGET':
      return mask(fields[0] ?? '', reply)
    case 'HMGET':
      return byName(fields)
    case 'HGETALL':
      return byField(reply)
    case 'HSCAN':
      return listOr(reply, ([cursor, found]) => [cursor, byField(found)])
    default:
      return mask('', reply)
  }

  function listOr(value: unknown, change: (list: readonly unknown[]) => unknown): unknown {
    return Array.isArray(value) ? change(value) : mask('', value)
  }
}
