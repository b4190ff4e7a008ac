// How each kind of row is called and marked.

import type { DiffKind } from '../../store/compare/compare-records'

/**
 * The label stands alone, in the detail heading and as the accessible name of a row's kind. The
 * noun fits into a running list, as in the note on exports.
 */
export interface KindLook {
  readonly glyph: string
  readonly label: string
  readonly noun: string
  readonly tone: string
  /**
   * Sets a variable instead of a background, so that pinned cells can paint the same colour as
   * their row.
   */
  readonly tint: string // of the row
}

/** In the order of the summary. */
export const KINDS: Readonly<Record<DiffKind, KindLook>> = {
  added: {
    glyph: '+',
    label: 'Added',
    noun: 'added',
    tone: 'text-success-text',
    tint: '[--ground:var(--row-insert)]',
  },
  removed: {
    glyph: '−',
    label: 'Removed',
    noun: 'removed',
    tone: 'text-danger-text',
    tint: '[--ground:var(--row-delete)]',
  },
  changed: {
    glyph: '~',
    label: 'Changed',
    noun: 'changed',
    tone: 'text-warning-text',
    tint: '[--ground:var(--background)]',
  },
  duplicate: {
    glyph: '!',
    label: 'Duplicate key',
    noun: 'duplicate keys',
    tone: 'text-warning-text',
    tint: '[--ground:color-mix(in_srgb,var(--warning)_14%,var(--background))]',
  },
  unchanged: {
    glyph: '=',
    label: 'Unchanged',
    noun: 'same',
    tone: 'text-fg-3',
    tint: '[--ground:var(--background)]',
  },
}

/**
 * Object.keys follows the order in which the entries are written, so moving an entry above moves
 * it here too.
 */
export const KIND_ORDER = Object.keys(KINDS) as DiffKind[]
