// The fonts a user can choose. Each stack ends in the system's own, for texts and machines that the
// chosen one does not cover.

import { rememberAppearance } from './remembered-appearance'

const systemSans = 'ui-sans-serif, system-ui, -apple-system, sans-serif'
const systemMono = 'ui-monospace, SFMono-Regular, Menlo, Consolas, monospace'

export const FONT_SANS_STACKS: Readonly<Record<string, string>> = {
  geist: `'Geist Variable', 'Geist', ${systemSans}`,
  inter: `'Inter Variable', 'Inter', ${systemSans}`,
  outfit: `'Outfit Variable', 'Outfit', ${systemSans}`,
  'plus-jakarta': `'Plus Jakarta Sans Variable', 'Plus Jakarta Sans', ${systemSans}`,
  'ibm-plex': `'IBM Plex Sans Variable', 'IBM Plex Sans', ${systemSans}`,
  system:
    "ui-sans-serif, system-ui, -apple-system, BlinkMacSystemFont, 'Segoe UI', Roboto, 'Helvetica Neue', Arial, sans-serif",
}

export const FONT_MONO_STACKS: Readonly<Record<string, string>> = {
  'jetbrains-mono': `'JetBrains Mono Variable', 'JetBrains Mono', ${systemMono}`,
  'geist-mono': `'Geist Mono Variable', 'Geist Mono', ${systemMono}`,
  'ibm-plex-mono': `'IBM Plex Mono', ${systemMono}`,
  system: 'ui-monospace, SFMono-Regular, Menlo, Monaco, Consolas, monospace',
}

/** Sets the chosen fonts. "theme", or a font that no longer exists, leaves those of the style sheet. */
export function applyFonts(sans: string, mono: string): void {
  setFont('--font-sans', FONT_SANS_STACKS[sans])
  setFont('--font-mono', FONT_MONO_STACKS[mono])
  rememberAppearance()
}

function setFont(variable: '--font-sans' | '--font-mono', stack: string | undefined): void {
  const { style } = document.documentElement
  if (stack) style.setProperty(variable, stack)
  else style.removeProperty(variable)
}
