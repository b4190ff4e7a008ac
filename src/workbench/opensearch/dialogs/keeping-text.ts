/**
 * For the content of a dialog with an editor: a click beside it, or an Escape that was meant for the editor,
 * must not cost what was typed.
 */
export function keepingText(isChanged: boolean) {
  const keep = (event: Event) => {
    if (isChanged) event.preventDefault()
  }
  return {
    onInteractOutside: keep,
    onEscapeKeyDown: (event: KeyboardEvent) => {
      if ((event.target as Element).closest('.monaco-editor')) keep(event)
    },
  }
}
