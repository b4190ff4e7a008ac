/*
 * Reads a palette's main colours from the stylesheet through a hidden element that briefly carries
 * the palette's classes.
 */
import type { ThemeName } from '../../shared/settings/settings-shape'

/** The colours that tell a palette from the others, whichever palette is on. */
export function paletteChips(palette: ThemeName, mode: 'light' | 'dark'): string[] {
  // Without a DOM there is nothing to measure.
  if (typeof document === 'undefined') return []
  const probe = document.createElement('span')
  probe.hidden = true
  probe.classList.add(palette === 'default' ? 'palette-default' : `theme-${palette}`)
  probe.classList.toggle('dark', mode === 'dark')
  document.body.append(probe)
  // The style is live, so the values must be read before the probe is removed.
  const style = getComputedStyle(probe)
  const colors = ['--primary', '--secondary', '--accent', '--background'].map((variable) =>
    style.getPropertyValue(variable).trim(),
  )
  probe.remove()
  return colors.filter(Boolean)
}
