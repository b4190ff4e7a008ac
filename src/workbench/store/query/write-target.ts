// What a statement writes to, and whether it ends a transaction: asked when its outcome is unknown, to
// offer a look at the data.

const NAME = String.raw`(?:"((?:[^"]|"")*)"|\x60?([A-Za-z0-9_$]+)\x60?)`
const WRITE = new RegExp(
  String.raw`^\s*(?:insert\s+into|update(?:\s+only)?|delete\s+from(?:\s+only)?|merge\s+into|truncate(?:\s+table)?|alter\s+table)\s+` +
    String.raw`(?!only\s)${NAME}(?:\s*\.\s*${NAME})?`,
  'i',
)

export interface WriteTarget {
  readonly schema?: string
  readonly table: string
}

export function writeTarget(sql: string): WriteTarget | undefined {
  const match = WRITE.exec(sql)
  if (!match) return undefined
  const first = nameOf(match[1], match[2])
  const second = nameOf(match[3], match[4])
  return second === undefined ? { table: first ?? '' } : { schema: first ?? '', table: second }
}

export function endsTransaction(sql: string): boolean {
  const text = sql
    .replace(/--[^\n]*/g, '')
    .replace(/\/\*[^]*?(?:\*\/|$)/g, '')
    .trim()
  return /^(?:commit|end|prepare\s+transaction|release)\b/i.test(text)
}

function nameOf(quoted: string | undefined, plain: string | undefined): string | undefined {
  return quoted === undefined ? plain : quoted.replaceAll('""', '"')
}
