// Puts cells into the clipboard and knows them again when they are pasted. As a text they would not come
// back as they were: a line break within one cell looks like the end of a row, and the text NULL like NULL.

import { parseClipboardBlock, type CellBlock } from './clipboard-block'

let copied: { readonly text: string; readonly cells: CellBlock } | undefined

export async function writeCells(text: string, cells: CellBlock): Promise<void> {
  copied = { text: withPlainBreaks(text), cells }
  await navigator.clipboard.writeText(text)
}

/** The cells that a pasted text stands for, whoever copied it. */
export function pastedCells(text: string): CellBlock {
  return copied?.text === withPlainBreaks(text) ? copied.cells : parseClipboardBlock(text)
}

/** Some systems change them on the way through the clipboard. */
function withPlainBreaks(text: string): string {
  return text.replace(/\r\n?/g, '\n')
}
