// The sections of the settings, in the order of their list. A subject that has settings adds a line.

import {
  Blocks,
  Keyboard,
  PanelsTopLeft,
  Palette,
  Shield,
  SlidersHorizontal,
  Sparkles,
  SquareTerminal,
  Table2,
  type LucideIcon,
} from 'lucide-react'
import type { ComponentType } from 'react'
import { AdvancedSection } from './advanced-section'
import { AiSection } from './ai/ai-section'
import { AppearanceSection } from './appearance-section'
import { EditorSection } from './editor-section'
import { GeneralSection } from './general-section'
import { KeymapSection } from './keymap-section'
import { McpSection } from './mcp/mcp-section'
import { SecuritySection } from './security-section'
import { TableSection } from './table-section'

export interface SettingsSectionEntry {
  /**
   * Must be unique: it is the React key of the row and the value by which the chosen section is
   * stored. An id that matches no entry makes the canvas fall back to the first section found.
   */
  readonly id: string
  /**
   * Shown in the list and as the title of the view, and searched together with the keywords.
   */
  readonly label: string
  readonly keywords: string // further words by which the search finds it
  readonly Icon: LucideIcon
  /**
   * Rendered without props, so a section has to fetch its settings itself.
   */
  readonly Section: ComponentType
}

// prettier-ignore
export const SETTINGS_SECTIONS: readonly SettingsSectionEntry[] = [
  { id: 'general', label: 'General', Icon: PanelsTopLeft, Section: GeneralSection, keywords: 'launch connect reconnect restore workspace tabs sidebar' },
  { id: 'editor', label: 'Editor', Icon: SquareTerminal, Section: EditorSection, keywords: 'sql font size word wrap row limit migration lint ddl' },
  { id: 'table', label: 'Table & grid', Icon: Table2, Section: TableSection, keywords: 'page size rows alternating zebra count estimate csv export delimiter null' },
  { id: 'appearance', label: 'Fonts & themes', Icon: Palette, Section: AppearanceSection, keywords: 'theme palette dark light mode font' },
  { id: 'security', label: 'Security', Icon: Shield, Section: SecuritySection, keywords: 'safe mode read-only confirm timeout presentation mask pii audit retention' },
  { id: 'ai', label: 'AI', Icon: Sparkles, Section: AiSection, keywords: 'openrouter api key model assistant' },
  { id: 'mcp', label: 'MCP server', Icon: Blocks, Section: McpSection, keywords: 'claude code cursor codex agent external tools token port connections access' },
  { id: 'keymap', label: 'Keymap', Icon: Keyboard, Section: KeymapSection, keywords: 'shortcuts keyboard bindings' },
  { id: 'advanced', label: 'Advanced', Icon: SlidersHorizontal, Section: AdvancedSection, keywords: 'transaction updates version about' },
]

/**
 * Tests for one run of text in the label and keywords joined, ignoring case and outer spaces.
 * Several words must therefore stand side by side in that order: "font size" finds the editor
 * section, "size font" finds nothing. An empty search, or one of spaces alone, is contained in
 * every text, so all sections are listed.
 */
export function sectionMatches({ label, keywords }: SettingsSectionEntry, search: string): boolean {
  return `${label} ${keywords}`.toLowerCase().includes(search.trim().toLowerCase())
}
