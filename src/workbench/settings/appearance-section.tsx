/*
 * Offers the light or dark mode, the palette and the two fonts. Each control reads and stores its
 * own setting, so there is no common save step. The font options are built once, when the module
 * loads, and most show their name in the font they stand for.
 */
import type { FontMono, FontSans } from '../../shared/settings/settings-shape'
import { FONT_MONO_STACKS, FONT_SANS_STACKS } from '../base/appearance/apply-fonts'
import { Field } from '../ui/field'
import { Segmented } from '../ui/segmented'
import type { ChoiceOption } from './choice'
import { PalettePicker } from './palette-picker'
import { Rows, SettingChoice } from './setting-rows'
import { useSetting } from './use-setting'

export function AppearanceSection() {
  // The mode uses useSetting directly because it is drawn as a Segmented control; the fonts leave
  // that to SettingChoice.
  const { value: theme, change: setTheme, error } = useSetting('theme')
  return (
    <Rows>
      <Field layout="row" label="Appearance" error={error}>
        {() => (
          <Segmented
            variant="track"
            ariaLabel="Appearance"
            options={MODES}
            value={theme}
            onChange={setTheme}
          />
        )}
      </Field>
      <PalettePicker />
      <SettingChoice setting="fontSans" label="Interface font" options={FONT_SANS_OPTIONS} />
      <SettingChoice
        setting="fontMono"
        label="Data font"
        hint="Result grid, column types and other monospaced data."
        options={FONT_MONO_OPTIONS}
      />
    </Rows>
  )
}

/**
 * `as const` keeps the values as the literals "light" and "dark", so `onChange` passes on exactly
 * what the setting takes.
 */
const MODES = [
  { value: 'light', label: 'Light' },
  { value: 'dark', label: 'Dark' },
] as const

/**
 * The entry "theme" has a plain label without a sample, so it is drawn in the font that its
 * surroundings use.
 */
const FONT_SANS_OPTIONS: readonly ChoiceOption<FontSans>[] = [
  { value: 'theme', label: 'Default (system UI)' },
  { value: 'geist', label: sample('Geist', FONT_SANS_STACKS.geist) },
  { value: 'inter', label: sample('Inter', FONT_SANS_STACKS.inter) },
  { value: 'outfit', label: sample('Outfit', FONT_SANS_STACKS.outfit) },
  { value: 'plus-jakarta', label: sample('Plus Jakarta Sans', FONT_SANS_STACKS['plus-jakarta']) },
  { value: 'ibm-plex', label: sample('IBM Plex Sans', FONT_SANS_STACKS['ibm-plex']) },
  { value: 'system', label: sample('System UI', FONT_SANS_STACKS.system) },
]

/**
 * The stacks come from the table in apply-fonts, so a sample names the same fonts as that table.
 */
const FONT_MONO_OPTIONS: readonly ChoiceOption<FontMono>[] = [
  { value: 'theme', label: 'Default (JetBrains Mono)' },
  {
    value: 'jetbrains-mono',
    label: sample('JetBrains Mono', FONT_MONO_STACKS['jetbrains-mono']),
  },
  { value: 'geist-mono', label: sample('Geist Mono', FONT_MONO_STACKS['geist-mono']) },
  { value: 'ibm-plex-mono', label: sample('IBM Plex Mono', FONT_MONO_STACKS['ibm-plex-mono']) },
  { value: 'system', label: sample('System mono', FONT_MONO_STACKS.system) },
]

/**
 * Without a stack the style sets nothing and the name inherits the font around it. A function
 * declaration, as the option lists above call it while the module loads.
 */
function sample(name: string, fontFamily: string | undefined) {
  return <span style={{ fontFamily }}>{name}</span>
}
