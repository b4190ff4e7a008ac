// A split layout as it outlives the page. Tabs get new ids when they come back, so they are named by
// their places in the stored strip.

import { z } from 'zod'
import { isSplit, NO_SPLIT, type PaneLayout } from './pane-layout'

export const LAYOUT_PREFIX = 'ketrel.panes.'

const position = z.int().nonnegative()

/**
 * A place that is not a whole number from 0 up makes the whole layout unreadable, while a bad
 * focus or secondaryActive only falls back to its default.
 */
const StoredLayout = z
  .object({
    secondary: z.array(position),
    secondaryActive: z.int().optional().catch(undefined),
    focus: z.enum(['primary', 'secondary']).catch('primary'),
  })
  .transform(({ secondary, secondaryActive = secondary[0] ?? 0, focus }) => ({
    secondary,
    secondaryActive,
    focus,
  }))
export type StoredLayout = z.infer<typeof StoredLayout>

/** Null when the stored strip cannot bring this layout back. */
export function serializeLayout(
  layout: PaneLayout,
  persistableIds: readonly string[],
): StoredLayout | null {
  const places = (layout.secondary ?? []).map((id) => persistableIds.indexOf(id))
  // A tab that is not stored has the place -1: with a, b and c stored, a secondary pane of c and x
  // gives 2 and -1, and only 2 stays.
  const secondary = places.filter((place) => place >= 0)
  const [first] = secondary
  // With all stored tabs in the secondary pane, the primary one would come back empty.
  if (!isSplit(layout) || first === undefined || secondary.length === persistableIds.length) {
    return null
  }
  const active = persistableIds.indexOf(layout.secondaryActive ?? '')
  return { secondary, secondaryActive: active >= 0 ? active : first, focus: layout.focus }
}

export function parseLayout(value: unknown): StoredLayout | null {
  return StoredLayout.safeParse(value).data ?? null
}

export function applyLayout(
  stored: StoredLayout,
  persistableIds: readonly string[],
  activeTabId: string,
): PaneLayout {
  // The strip may hold fewer tabs than the places assume. For a, b, c, the places 2, 2, 7 leave c
  // as secondary, since the repeat and the place past the end drop out, and a and b as primary.
  const places = [...new Set(stored.secondary)]
  const secondary = places.flatMap((place) => persistableIds[place] ?? [])
  const primary = persistableIds.filter((id) => !secondary.includes(id))
  if (secondary.length === 0 || primary.length === 0) return NO_SPLIT
  const shown = persistableIds[stored.secondaryActive] ?? ''
  return {
    secondary,
    primaryActive: (primary.includes(activeTabId) ? activeTabId : primary[0]) ?? null,
    secondaryActive: (secondary.includes(shown) ? shown : secondary[0]) ?? null,
    focus: stored.focus,
  }
}
