// Is a file being imported? Closing Ketrel would end that, so the question before it says so.

let count = 0

export const anyImportRunning = (): boolean => count > 0

export async function whileImporting<T>(run: () => Promise<T>): Promise<T> {
  count++
  try {
    return await run()
  } finally {
    count--
  }
}
