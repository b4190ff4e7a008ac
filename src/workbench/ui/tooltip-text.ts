// What the tooltip of an element says, and how the bubble shows it.

/** Holds an element's `title` while our bubble shows it, so that the browser does not show it as well. */
export const PARKED_TITLE = 'data-ketrel-title'

export function tooltipText(element: Element): string | undefined {
  const text =
    element.getAttribute('data-tooltip') ??
    element.getAttribute('title') ??
    element.getAttribute(PARKED_TITLE)
  if (text?.trim()) return text.trim()
  // A button that shows no words, or only a count, is explained by its accessible name.
  const showsWords = Boolean(element.textContent?.replace(/\d/g, '').trim())
  return showsWords ? undefined : element.getAttribute('aria-label')?.trim() || undefined
}

/** Takes a shortcut in parentheses off the end of the text: "Beautify SQL (Ctrl+I)". */
export function splitShortcut(text: string): { label: string; keys?: string } {
  const [, label, keys] = /^(.*\S)\s+\(([^()]*)\)$/s.exec(text) ?? []
  if (!label || !keys || !/[⌘⇧⌥⌃⏎]|Ctrl|Shift|Alt|Esc|Enter/.test(keys)) return { label: text }
  return { label, keys }
}
