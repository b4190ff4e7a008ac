import type { CheatSheetSection } from '../../shared/keymap/cheat-sheet-sections'
import { Kbd } from './kbd'
import { SectionHeading } from './section-heading'
import { shortcut } from './shortcut'

/** Shortcuts by category: what each does, and its keys. */
export function ShortcutList({ sections }: { sections: readonly CheatSheetSection[] }) {
  return sections.map(({ category, items }) => (
    <section key={category} className="mb-4">
      <SectionHeading>{category}</SectionHeading>
      {items.map(({ id, label }) => (
        <div key={id} className="flex h-7 items-center justify-between gap-4">
          <span className="truncate">{label}</span>
          <Kbd>{shortcut(id)}</Kbd>
        </div>
      ))}
    </section>
  ))
}
