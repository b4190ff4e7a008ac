/*
 * Offers the palettes as a choice, each with small dots in its own colours. The dots are measured
 * from the stylesheet for the current light or dark mode, so they match what the palette would
 * look like if chosen now.
 */
import { useMemo } from 'react'
import type { ThemeName } from '../../shared/settings/settings-shape'
import { useSession } from '../store/use-session'
import { paletteChips } from './palette-chips'
import { SettingChoice } from './setting-rows'

/**
 * The ids are stored as the setting and also form the class names that paletteChips puts on its
 * probe, so an id must match its class in the stylesheet.
 */
const PALETTES: readonly { readonly id: ThemeName; readonly label: string }[] = [
  { id: 'default', label: 'Ketrel (default)' },
  { id: 'catppuccin', label: 'Catppuccin' },
  { id: 'claude', label: 'Claude' },
  { id: 'claymorphism', label: 'Claymorphism' },
  { id: 'neo-brutalism', label: 'Neo Brutalism' },
  { id: 'quantum-rose', label: 'Quantum Rose' },
  { id: 'forest-canopy', label: 'Forest Canopy' },
  { id: 'cyberpunk', label: 'Cyberpunk' },
  { id: 'arctic', label: 'Arctic' },
  { id: 'github', label: 'GitHub' },
  { id: 'nord', label: 'Nord' },
  { id: 'solarized', label: 'Solarized' },
  { id: 'gruvbox', label: 'Gruvbox' },
  { id: 'tokyo-night', label: 'Tokyo Night' },
  { id: 'rose-pine', label: 'Rosé Pine' },
]

export function PalettePicker() {
  const mode = useSession((session) => session.settings.theme)
  // Measuring adds an element to the page and reads its style for every palette, so it is repeated
  // only when the mode changes.
  const options = useMemo(
    () =>
      PALETTES.map(({ id, label }) => ({
        value: id,
        label: (
          <span className="flex items-center gap-2">
            <Chips colors={paletteChips(id, mode)} />
            {label}
          </span>
        ),
      })),
    [mode],
  )
  return (
    <SettingChoice
      setting="themeName"
      label="Palette"
      hint="Palettes change colours only."
      options={options}
    />
  )
}

/**
 * With no colours the span is empty and hides itself, so it leaves no gap before the label. The
 * index serves as key because two colours of a palette may be equal.
 */
function Chips({ colors }: { colors: readonly string[] }) {
  return (
    <span aria-hidden className="flex gap-0.5 empty:hidden">
      {colors.map((background, index) => (
        <span
          key={index}
          style={{ background }}
          className="size-3 rounded-pill inset-ring inset-ring-line-strong"
        />
      ))}
    </span>
  )
}
