import type { ReactNode } from 'react'

// The groups in the order in which they are listed.
export const GROUP_ORDER = [
  'Actions',
  'Open tabs',
  'Tables',
  'Saved queries',
  'Redis keys',
  'Indexes',
  'Connections',
] as const
export type PaletteGroup = (typeof GROUP_ORDER)[number]

export interface PaletteEntry {
  readonly id: string // unique: "table:public.orders"
  readonly group: PaletteGroup
  readonly label: string
  readonly keywords?: readonly string[] // found as well, a little behind the label
  readonly keys?: string // its shortcut
  readonly meta?: string | undefined
  readonly icon: ReactNode
  readonly boost?: number // added to the score of a match
  readonly run: () => unknown // its result is ignored
}
