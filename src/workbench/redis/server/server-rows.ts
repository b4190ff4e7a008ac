// What a Redis server says of itself, as rows of a table: its state, its clients and its settings.

export type ServerRow = readonly string[]

const CLIENT_FIELDS = ['id', 'addr', 'name', 'user', 'db', 'age', 'idle', 'cmd', 'flags']

/** Reads the reply to INFO. Each row has a section, a field and a value. */
export function infoRows(reply: unknown): readonly ServerRow[] {
  let section = ''
  return linesOf(reply).flatMap((line): ServerRow[] => {
    if (line.startsWith('#')) {
      section = line.slice(1).trim()
      return []
    }
    const [, field, value = ''] = /^([^:]+):(.*)$/.exec(line) ?? []
    return field === undefined ? [] : [[section, field, value]]
  })
}

/** Reads the reply to CLIENT LIST. What an old server leaves out is an empty text. */
export function clientRows(reply: unknown): readonly ServerRow[] {
  return linesOf(reply).map((line) => {
    const fields = new Map(
      line.split(' ').flatMap((piece) => {
        const [, name, value = ''] = /^([^=]+)=(.*)$/.exec(piece) ?? []
        return name === undefined ? [] : [[name, value] as const]
      }),
    )
    return CLIENT_FIELDS.map((name) => fields.get(name) ?? '')
  })
}

/** Hides the address of a client from an audience. */
export function withoutAddress(client: ServerRow): ServerRow {
  return client.map((field, index) => (CLIENT_FIELDS[index] === 'addr' && field ? '•••' : field))
}

/** Reads the reply to CONFIG GET, which is a list of names and values. */
export function configRows(reply: unknown): readonly ServerRow[] {
  const list = Array.isArray(reply) ? reply.map(String) : []
  const rows = list.flatMap((name, index): ServerRow[] => {
    const value = list[index + 1]
    return index % 2 === 0 && value !== undefined ? [[name, value]] : []
  })
  return rows.toSorted(([one = ''], [other = '']) => one.localeCompare(other))
}

function linesOf(reply: unknown): string[] {
  const text = typeof reply === 'string' ? reply : ''
  return text.split(/\r?\n/).filter((line) => line.trim() !== '')
}
