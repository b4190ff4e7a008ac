// Can this be the address of a server? What is typed as one is shown and stored in the clear, so a line with a login and
// a password must not pass for it.

/** Also true for the path of a socket, which may hold any character. */
export function isHost(text: string): boolean {
  return /^(?:unix:)?\/(?!\/)/.test(text) || !/[\s@=]/.test(text)
}
