// Where the keyboard was when a dialog opened. A menu row that opened it is gone by the time the dialog
// closes, so the button that opened the menu is remembered too.

export function focusReturn(): () => void {
  const focused = document.activeElement
  const popover = focused?.closest('[data-popover]')
  const trigger = popover?.id
    ? document.querySelector(`[aria-controls="${CSS.escape(popover.id)}"]`)
    : null
  return () => {
    const home = [focused, trigger].find((element) => element?.isConnected)
    if (home instanceof HTMLElement) home.focus({ preventScroll: true })
  }
}
