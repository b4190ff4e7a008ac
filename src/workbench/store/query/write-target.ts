// What a statement writes to, and whether it ends a transaction: asked when its outcome is unknown, to
// offer a look at the data.

const NAME = String.raw`(?:"((?:[^"]|"")*)"|\x60((?:[^\x60]|\x60\x60)*)\x60|([A-Za-z0-9_$]+))(?=[\s.(;]|$)`
const WRITE = new RegExp(
  String.raw`^\s*(?:insert\s+into(?:\s+table)?|update(?:\s+only)?|delete\s+from(?:\s+only)?|merge\s+into|` +
    String.raw`(?:truncate(?:\s+table)?|alter\s+table)(?:\s+if\s+exists)?)\s+` +
    String.raw`(?!(?:only|table|function|if)\s)${NAME}(?:\s*\.\s*${NAME})?(?!\s*\.)`,
  'i',
)

export interface WriteTarget {
  readonly schema?: string
  readonly table: string
}

export function writeTarget(sql: string): WriteTarget | undefined {
  const match = WRITE.exec(sql)
  if (!match) return undefined
  const first = nameOf(match.slice(1, 4))
  const second = nameOf(match.slice(4, 7))
  return second === undefined ? { table: first ?? '' } : { schema: first ?? '', table: second }
}

export function endsTransaction(sql: string): boolean {
  const text = sql
    .replace(/--[^\n]*/g, '')
    .replace(/\/\*[^]*?(?:\*\/|$)/g, '')
    .trim()
  return /^(?:commit|end|prepare\s+transaction|release)\b/i.test(text)
}

function nameOf([quoted, backquoted, plain]: readonly (string | undefined)[]): string | undefined {
  return quoted?.replaceAll('""', '"') ?? backquoted?.replaceAll('``', '`') ?? plain
}
