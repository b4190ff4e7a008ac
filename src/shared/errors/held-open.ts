// Why can't a finished file take the place of another on Windows? Mostly because some program has one of them open:
// scanners look into new files for a moment, and a spreadsheet keeps its file until it is closed. So whoever renames a
// file tries again for a second.

export const RELEASED_WITHIN_MS = 1_000
export const TRY_EVERY_MS = 50

const REFUSED: readonly unknown[] = ['EPERM', 'EACCES', 'EBUSY']

export function isHeldOpen(error: unknown, platform: string): boolean {
  return platform === 'win32' && REFUSED.includes((error as { code?: unknown } | null)?.code)
}

export function heldOpenError(cause: unknown): Error {
  const message = 'another program has the file open. Close it there, then try again'
  return Object.assign(new Error(message, { cause }), { code: 'EBUSY' })
}

export async function whenReleased(rename: () => Promise<void>, platform: string): Promise<void> {
  const giveUpAt = performance.now() + RELEASED_WITHIN_MS
  for (;;) {
    try {
      return await rename()
    } catch (error) {
      if (!isHeldOpen(error, platform)) throw error
      if (performance.now() > giveUpAt) throw heldOpenError(error)
    }
    await new Promise<void>((resolve) => setTimeout(resolve, TRY_EVERY_MS))
  }
}
