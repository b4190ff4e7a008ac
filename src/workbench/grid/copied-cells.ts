// Puts cells into the clipboard and knows them again when they are pasted. As a text they would not come
// back as they were: a line break within one cell looks like the end of a row, and the text NULL like NULL.

import { parseClipboardBlock, type CellBlock } from './clipboard-block'

interface CopiedCells {
  readonly text: string
  readonly cells: CellBlock
  readonly isMasked: boolean // presentation mode hides some of them, and the clipboard holds the dots
}

let copied: CopiedCells | undefined

export async function writeCells(text: string, cells: CellBlock, isMasked = false): Promise<void> {
  copied = { text: withPlainBreaks(text), cells, isMasked }
  await navigator.clipboard.writeText(text)
}

/** The cells that a pasted text stands for, whoever copied it. Throws when it only holds dots for some. */
export function pastedCells(text: string): CellBlock {
  if (copied?.text !== withPlainBreaks(text)) return parseClipboardBlock(text)
  if (copied.isMasked) {
    throw new Error('A copied cell is masked in presentation mode. Reveal it before copying it.')
  }
  return copied.cells
}

/** Some systems change them on the way through the clipboard. */
function withPlainBreaks(text: string): string {
  return text.replace(/\r\n?/g, '\n')
}
