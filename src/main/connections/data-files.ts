// Which data files and DuckDB databases may be opened? Only those that the user has picked or dropped
// since the application started, and the database of a saved connection.

import { isAbsolute } from 'node:path'
import { files as disk, type FoundFile } from '../../desktop/files/in-file-process'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { baseName, dataFileKind, dataFilePathProblem } from '../../shared/data-files/data-file-kind'
import type { DataFilePickResult } from '../../shared/data-files/data-file-pick-result'
import { counted } from '../../shared/plural'
import { isSameFile } from './is-same-file'
import { allowSqlitePath } from './sqlite-files'

/**
 * Keeps a set of canonical paths in memory and checks DuckDB configurations against it.
 * acceptDataFiles fills the set and reports unusable paths as problems instead of throwing;
 * assertDuckdbConfigAllowed reads it later and throws at the first path that was not chosen.
 * Because both sides use the canonical path, two spellings of one file match.
 */
const MOST_FILES = 64
const IN_MEMORY = ':memory:'

const allowed = new Set<string>()

/** Takes whatever was picked or dropped, and allows the usable files. */
export async function acceptDataFiles(paths: unknown): Promise<DataFilePickResult> {
  const files = new Set<string>()
  const problems: string[] = []
  const given: readonly unknown[] = Array.isArray(paths) ? paths : []
  const taken = given.slice(0, MOST_FILES)
  const asked = taken.filter((path) => typeof path === 'string' && !nameProblem(path)) as string[]
  // Relies on lookUp answering in the order of the question: the result at index 2 belongs to
  // asked[2]. Paths with a bad name were not looked up and have no entry.
  const found = new Map((await disk.lookUp(asked)).map((each, index) => [asked[index], each]))
  for (const path of taken) {
    const file = found.get(path as string)
    // The name comes first, as a path refused for its name has no lookup result and would
    // otherwise be reported as a file that does not exist.
    const problem = nameProblem(path) ?? fileProblem(file)
    if (problem || !file) {
      problems.push(`${typeof path === 'string' ? baseName(path) : 'file'}: ${problem}`)
      continue
    }
    allowed.add(file.canonicalPath)
    if (dataFileKind(path as string) === 'sqlite') await allowSqlitePath(path as string)
    files.add(path as string)
  }
  // Counts what was given, usable or not: of 70 paths 64 are examined and 6 are reported as left
  // out.
  const leftOut = given.length - MOST_FILES
  if (leftOut > 0) {
    problems.push(`${counted(leftOut, 'more file')} left out: ${MOST_FILES} can be open at once.`)
  }
  return { files: [...files], problems }
}

function nameProblem(path: unknown): string | undefined {
  if (typeof path !== 'string' || path === '') return 'The file path is not valid.'
  if (!isAbsolute(path)) return 'Choose the file with the file picker.'
  return dataFilePathProblem(path)
}

function fileProblem(file: FoundFile | null | undefined): string | undefined {
  // null must be told apart from undefined before the general check below, which would call the
  // file missing.
  if (file === null) return "Its drive or network share doesn't answer."
  if (!file) return 'That file does not exist.'
  return file.isFile ? undefined : 'That path is not a regular file.'
}

/** `saved` is the database of the saved connection with the same id; its data files need a new choice. */
export async function assertDuckdbConfigAllowed(
  { database, duckdb }: Pick<ConnectionConfig, 'database' | 'duckdb'>,
  saved: string | undefined,
): Promise<void> {
  const path = database || IN_MEMORY
  if (path !== IN_MEMORY) {
    const isDatabase = isAbsolute(path) && dataFileKind(path) === 'duckdb'
    // The saved database passes without a new choice; the comparison with it runs only when the
    // path is not in the set.
    const isChosen =
      allowed.has(await disk.canonicalPath(path)) || (saved && (await isSameFile(path, saved)))
    if (!isDatabase || !isChosen) {
      throw new Error('Choose the DuckDB file with the file picker first.')
    }
  }
  for (const file of duckdb?.files ?? []) {
    // A relative path gets no kind and so fails the next check, just like an unknown file type.
    const kind = isAbsolute(file) ? dataFileKind(file) : undefined
    if (!kind || kind === 'duckdb') {
      throw new Error(`${baseName(file)}: not a data file Ketrel can open.`)
    }
    if (!allowed.has(await disk.canonicalPath(file))) {
      throw new Error(
        `${baseName(file)}: choose the file with the file picker or drop it on the window first.`,
      )
    }
  }
}
