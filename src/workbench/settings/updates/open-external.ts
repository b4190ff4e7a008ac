/** Opens the address in the user's own browser: the window shows the workbench and nothing else. */
export function openExternal(address: string): void {
  window.open(address, '_blank', 'noopener')
}
