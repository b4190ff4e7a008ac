// The shortcuts as the user reads and searches them, by category.

import { formatBinding } from './format-binding'
import { BINDING_CATEGORIES, KEYMAP, type Binding, type BindingCategory } from './keymap'

export interface CheatSheetSection {
  readonly category: BindingCategory
  readonly items: readonly Binding[]
}

export function cheatSheetSections(filter = '', isMac = true): readonly CheatSheetSection[] {
  const query = filter.trim().toLowerCase()
  const found = ({ id, label, category }: Binding) =>
    [label, category, formatBinding(id, isMac)].some((text) => text.toLowerCase().includes(query))
  return BINDING_CATEGORIES.map((category) => ({
    category,
    items: KEYMAP.filter((binding) => binding.category === category && found(binding)),
  })).filter(({ items }) => items.length > 0)
}
