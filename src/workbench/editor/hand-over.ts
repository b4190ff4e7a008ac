// What the code editor takes over from the plain field that stood in its place until it had loaded: the focus,
// and what was selected there.

interface Left {
  readonly tabId: string | undefined
  readonly start: number
  readonly end: number
}

let left: Left | undefined

/** For a field that goes away. The code editor that comes in its place does so at once, or never. */
export function handOver(
  field: HTMLTextAreaElement,
  tabId: string | undefined,
  lineEnd: string, // of the text; the field has \n
): void {
  if (field !== document.activeElement) return
  const offsetOf = (at: number) => field.value.slice(0, at).replaceAll('\n', lineEnd).length
  left = { tabId, start: offsetOf(field.selectionStart), end: offsetOf(field.selectionEnd) }
  queueMicrotask(() => (left = undefined))
}

export function takeOver(tabId: string | undefined): Left | undefined {
  return left?.tabId === tabId ? left : undefined
}
