// How large a key is, in the words of its toolbar and of its footer.

import { counted } from '../../../shared/plural'
import { formatBytes } from '../../base/format-bytes'
import { cellBytes, cellNote } from './cell-text'
import type { KeyViewModel } from './key-model'

/** "entry" has a plural of its own. */
export function pluralNoun(noun: string): string {
  return noun === 'entry' ? 'entries' : `${noun}s`
}

export function keySize(model: KeyViewModel): string | undefined {
  switch (model.kind) {
    case 'table':
      return counted(model.total, model.noun, pluralNoun(model.noun))
    case 'string': {
      const { cell } = model
      const isPlain = cell === null || typeof cell === 'string'
      return formatBytes(isPlain ? cellBytes(cell).length : cell.$bytes)
    }
    case 'large':
      return formatBytes(model.stub.sizeBytes)
    case 'json':
    case 'error':
    case 'empty':
    case 'unsupported':
      return undefined
  }
}

/** Returns how much of the value is on the screen, such as "500 of 1,200 fields". */
export function footerSummary(model: KeyViewModel): string | undefined {
  switch (model.kind) {
    case 'table': {
      const { rows, total, noun } = model
      const nouns = pluralNoun(noun)
      return total > rows.length
        ? `${rows.length.toLocaleString()} of ${total.toLocaleString()} ${nouns}`
        : counted(rows.length, noun, nouns)
    }
    case 'string': {
      const length = typeof model.cell === 'string' ? model.cell.length : 0
      return cellNote(model.cell) ?? `${length.toLocaleString()} chars`
    }
    case 'json':
      return 'RedisJSON document'
    case 'large':
      return 'Preview only — value not fully fetched'
    case 'error':
    case 'empty':
    case 'unsupported':
      return undefined
  }
}
