const SAMPLE_LENGTH = 240

/** The import stops at this row: a line of the file, or the place of an object or a statement in it. */
export class RowError extends Error {
  override readonly name = 'RowError'

  constructor(
    message: string,
    readonly row: number,
    readonly sample?: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

export function sampleOfText(text: string): string {
  return text.slice(0, SAMPLE_LENGTH)
}

export function sampleOfCells(cells: readonly (string | null)[]): string {
  const text = cells.map((cell) => cell ?? 'NULL').join(' | ')
  return text.length > SAMPLE_LENGTH ? `${sampleOfText(text)}…` : text
}
