// Applies the chosen colours to the page, as classes of the root element that the style sheet reads.

import { ThemeName } from '../../../shared/settings/settings-shape'
import { rememberAppearance } from './remembered-appearance'

export const THEME_NAMES = ThemeName.options

const paletteClass = (name: string) => `theme-${name}`

export function applyTheme(mode: 'light' | 'dark', name?: string): void {
  const { classList } = document.documentElement
  classList.toggle('dark', mode === 'dark')
  classList.remove(...THEME_NAMES.map(paletteClass))
  if (name && name !== 'default') classList.add(paletteClass(name))
  rememberAppearance()
  // Tells the code editor and drawings on a canvas, which cannot read the style sheet.
  window.dispatchEvent(new CustomEvent('ketrel:theme-changed', { detail: { mode, name } }))
}

/** Whether lists and grids colour every other row. */
export function applyRowStripes(striped: boolean): void {
  document.documentElement.classList.toggle('plain-rows', !striped)
  rememberAppearance()
}
