// What the columns of a file, and the file itself, are called as parts of a new table.

const MAX_BYTES = 55 // the server takes 63, and a number may follow

/** `position` is from 0. The name joins those that are `taken`. */
export function columnNameFrom(label: string, position: number, taken: Set<string>): string {
  const plain = label
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{N}_]+/gu, '_')
    .replace(/^_+|(?<!_)_+$/g, '')
  const base = shortened(plain === '' ? `column_${position + 1}` : plain.replace(/^\d/, '_$&'))
  let name = base
  for (let count = 2; taken.has(name); count++) name = `${base}_${count}`
  taken.add(name)
  return name
}

export function tableNameFrom(fileName: string): string {
  return columnNameFrom(fileName.replace(/\.[^.]*$/, ''), 0, new Set())
}

function shortened(name: string): string {
  const encoder = new TextEncoder()
  let bytes = 0
  let short = ''
  for (const character of name) {
    bytes += encoder.encode(character).length
    if (bytes > MAX_BYTES) break
    short += character
  }
  return short
}
