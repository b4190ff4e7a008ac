// Where the keyboard goes when nothing has it: to the text or the rows that are in sight, so that whoever
// works without a mouse goes on there, and not at the top of the window.

const WORK = '.monaco-editor textarea, .monaco-editor .native-edit-context, [role="grid"]'

/** The text or the rows, whichever comes first. */
export function focusWork(within: ParentNode | null): void {
  within?.querySelector<HTMLElement>(WORK)?.focus({ preventScroll: true })
}

/** For what has just come up. */
export function takeIdleFocus(work: { focus(options?: FocusOptions): void } | null): void {
  if (document.activeElement === document.body) work?.focus({ preventScroll: true })
}
