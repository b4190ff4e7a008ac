// Copies cells to the clipboard and recognises them when they are pasted. Read from the text alone, they could
// change: a line break in a cell looks like the end of a row, and the text NULL like NULL.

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

/** Copies a single value, which a paste into the grid then takes as one, whatever is in it. */
export function copyValue(text: string): Promise<void> {
  return writeCells(text, [[text]])
}

/** Returns the cells of a pasted text, whichever program copied it. Throws when some of them were copied masked. */
export function pastedCells(text: string): CellBlock {
  if (copied?.text !== withPlainBreaks(text)) return parseClipboardBlock(text)
  if (copied.isMasked) {
    throw new Error('A copied cell is masked in presentation mode. Reveal it before copying it.')
  }
  return copied.cells
}

/** Makes texts comparable: some systems change line breaks on the way through the clipboard. */
function withPlainBreaks(text: string): string {
  return text.replace(/\r\n?/g, '\n')
}
