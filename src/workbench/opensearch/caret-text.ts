export interface OsCaret {
  readonly line: number // from 1, as is the column
  readonly column: number
  readonly offset: number // in the whole text, from 0
}

export function caretText({ line, column, offset }: OsCaret): string {
  return `line ${line}, column ${column}, location ${offset}`
}
