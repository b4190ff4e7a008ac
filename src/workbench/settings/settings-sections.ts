// The sections of the settings, in the order of their list. A subject that has settings adds a line.

import { PanelsTopLeft, Palette, SquareTerminal, Table2, type LucideIcon } from 'lucide-react'
import type { ComponentType } from 'react'
import { AppearanceSection } from './appearance-section'
import { EditorSection } from './editor-section'
import { GeneralSection } from './general-section'
import { TableSection } from './table-section'

export interface SettingsSectionEntry {
  readonly id: string
  readonly label: string
  readonly keywords: string // what else the search finds it by
  readonly Icon: LucideIcon
  readonly Section: ComponentType
}

// prettier-ignore
export const SETTINGS_SECTIONS: readonly SettingsSectionEntry[] = [
  { id: 'general', label: 'General', Icon: PanelsTopLeft, Section: GeneralSection, keywords: 'launch connect reconnect restore workspace tabs sidebar' },
  { id: 'editor', label: 'Editor', Icon: SquareTerminal, Section: EditorSection, keywords: 'sql font size word wrap row limit migration lint ddl' },
  { id: 'table', label: 'Table & grid', Icon: Table2, Section: TableSection, keywords: 'page size rows alternating zebra count estimate csv export delimiter null' },
  { id: 'appearance', label: 'Fonts & themes', Icon: Palette, Section: AppearanceSection, keywords: 'theme palette dark light mode font' },
]

export function sectionMatches({ label, keywords }: SettingsSectionEntry, search: string): boolean {
  return `${label} ${keywords}`.toLowerCase().includes(search.trim().toLowerCase())
}
