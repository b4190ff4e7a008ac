// pg_restore goes on after an error, and reports by its exit code that there was one. Was it only that an older server
// does not know a setting, which newer versions of pg_restore set by themselves?

/** Reads what pg_restore writes in English. */
export function watchRestoreErrors(unknownSettings: readonly string[]) {
  let errors = 0
  let harmless = 0
  const count = (line: string, text: string) => line.split(text).length - 1
  return {
    read(lines: readonly string[]): void {
      for (const line of lines) {
        // Its parallel jobs may write into one line.
        errors += count(line, 'error: ')
        for (const setting of unknownSettings) {
          harmless += count(line, `Command was: SET ${setting} = `)
          harmless += count(line, `error: could not set "${setting}": `)
        }
      }
    },
    areHarmless: () => harmless > 0 && errors === harmless,
  }
}
