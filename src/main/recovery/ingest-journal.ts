// What of a journal from the page can be kept? One unusable or huge entry must not cost the user the rest,
// so it is left out and counted.

import { z } from 'zod'
import {
  MAX_JOURNAL_EDITS,
  MAX_JOURNAL_TABS,
  RecoveredEdit,
  RecoveryJournal,
} from '../../shared/recovery/recovery-journal'

const MAX_TAB_CHARS = 4 * 1_024 * 1_024
const MAX_JOURNAL_CHARS = 32 * 1_024 * 1_024
const MAX_TITLES = 50
const NO_TAB = Number.MAX_SAFE_INTEGER // the edit's tab is not in the strip

// A journal whose tabs and edits are not checked yet: that is done one by one.
const ReceivedJournal = RecoveryJournal.extend({
  strip: RecoveryJournal.shape.strip.extend({ tabs: z.array(z.unknown()) }),
  edits: z.array(z.unknown()),
})
const Tab = z.record(z.string(), z.unknown())

export interface IngestedJournal {
  readonly journal: RecoveryJournal
  readonly text: string // as it is stored
  readonly notes: readonly string[] // what was left out, without its content
}

/** Undefined when it is no journal at all. */
export function ingestJournal(
  received: unknown,
  maxChars = MAX_JOURNAL_CHARS,
): IngestedJournal | undefined {
  const sent = ReceivedJournal.safeParse(opened(received)).data
  if (!sent) return undefined
  const notes: string[] = []
  const titles = [...(sent.omitted?.tabs ?? [])]
  const tabs: Record<string, unknown>[] = []
  const newIndexes = new Map<number, number>()
  for (const [index, entry] of sent.strip.tabs.slice(0, MAX_JOURNAL_TABS).entries()) {
    const tab = Tab.safeParse(entry).data
    if (tab && sizeOf(tab) <= MAX_TAB_CHARS) {
      newIndexes.set(index, tabs.length)
      tabs.push(tab)
    } else {
      titles.push(typeof tab?.title === 'string' ? tab.title.slice(0, 200) : 'untitled')
      notes.push(`tab ${index} too large or unusable`)
    }
  }
  const surplusTabs = sent.strip.tabs.length - MAX_JOURNAL_TABS
  if (surplusTabs > 0) notes.push(`${surplusTabs} tabs over the limit`)

  const edits = sent.edits.slice(0, MAX_JOURNAL_EDITS).flatMap((entry) => {
    const edit = RecoveredEdit.safeParse(entry).data
    return edit ? [{ ...edit, tabIndex: newIndexes.get(edit.tabIndex) ?? NO_TAB }] : []
  })

  const withEdits = (kept: RecoveredEdit[]): RecoveryJournal => {
    const lostEdits = (sent.omitted?.edits ?? 0) + sent.edits.length - kept.length
    return {
      ...sent,
      ...((titles.length > 0 || lostEdits > 0) && {
        omitted: { tabs: titles.slice(0, MAX_TITLES), edits: lostEdits },
      }),
      strip: { v: 1, activeIndex: newIndexes.get(sent.strip.activeIndex) ?? 0, tabs },
      edits: kept,
    }
  }
  let journal = withEdits(edits)
  let text = JSON.stringify(journal)
  if (text.length > maxChars && edits.length > 0) {
    const kept = withoutLargest(edits, text.length - maxChars)
    notes.push(`${edits.length - kept.length} edits to fit the size limit`)
    journal = withEdits(kept)
    text = JSON.stringify(journal)
  }
  const lostEdits = journal.omitted?.edits ?? 0
  if (lostEdits > 0 || titles.length > 0) {
    notes.push(`left out ${lostEdits} edits and ${titles.length} tabs in total`)
  }
  return { journal, text, notes }
}

function opened(received: unknown): unknown {
  try {
    return typeof received === 'string' ? JSON.parse(received) : received
  } catch {
    return undefined
  }
}

function withoutLargest(edits: readonly RecoveredEdit[], surplusChars: number): RecoveredEdit[] {
  const bySize = edits
    .map((edit) => ({ edit, size: sizeOf(edit) }))
    .toSorted((one, other) => other.size - one.size)
  const left = new Set<RecoveredEdit>()
  for (const { edit, size } of bySize) {
    if (surplusChars <= 0) break
    left.add(edit)
    surplusChars -= size
  }
  return edits.filter((edit) => !left.has(edit))
}

function sizeOf(value: unknown): number {
  try {
    return JSON.stringify(value).length
  } catch {
    return Infinity
  }
}
