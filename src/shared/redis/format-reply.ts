/** Formats a reply as the server's own command line prints it, but leaves a text as it is. */
export function formatReply(reply: unknown): string {
  if (reply === null || reply === undefined) return '(nil)'
  if (Array.isArray(reply)) {
    if (reply.length === 0) return '(empty array)'
    return reply
      .map((element, index) => `${String(index + 1).padStart(3)}) ${formatReply(element)}`)
      .join('\n')
  }
  return typeof reply === 'object' ? JSON.stringify(reply, null, 2) : String(reply)
}
