// Words that follow a number: "1 row", but "2 rows".

/** Only the noun, for a number that is written in its own way. */
export function plural(count: number, one: string, many = `${one}s`): string {
  return count === 1 ? one : many
}

export function counted(count: number, one: string, many?: string): string {
  return `${count.toLocaleString('en-US')} ${plural(count, one, many)}`
}
