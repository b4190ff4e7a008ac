// What an outside AI client is called on cards, in notifications and in the audit log. The client says it
// itself, so it may be anything.

export const UNNAMED_CLIENT = 'An AI tool'

const LONGEST_NAME = 40

export function cleanClientName(name: unknown): string {
  if (typeof name !== 'string') return UNNAMED_CLIENT
  const words = name.replace(/[\p{Cc}\p{Cf}<>]/gu, ' ').replace(/\s+/g, ' ')
  return words.trim().slice(0, LONGEST_NAME) || UNNAMED_CLIENT
}
