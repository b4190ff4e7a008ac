// Makes each data file a view, and of a workbook each sheet. The tables of a SQLite file count as its sheets.

import type { DuckDBConnection } from '@duckdb/node-api'
import { statSync } from 'node:fs'
import { createViewSql, fileReader } from '../../shared/data-files/create-view-sql'
import { baseName, dataFileKind } from '../../shared/data-files/data-file-kind'
import {
  dataFileStem,
  sheetViewStem,
  uniqueViewNames,
} from '../../shared/data-files/data-file-names'
import { csvReader } from './csv-reader'
import { duckdbError, friendlyError } from './duckdb-error'
import { fileState } from './file-state'
import type { ViewSource } from './introspect'
import { jsonReader } from './json-reader'
import { copySqliteTable, sqliteTableNames } from './sqlite-tables'
import { XlsxError, xlsxSheetNames } from './xlsx-sheet-names'

/**
 * What is known of a view before its data is read. wantedViews leaves misfits unset; a caller that
 * has met some adds them, and createView takes a missing list as empty.
 */
export type WantedView = Pick<ViewSource, 'view' | 'path' | 'kind' | 'sheet' | 'misfits'>

/**
 * Names are given to the views of all files in one go, because uniqueViewNames can only keep apart
 * the stems it sees together. A workbook with a single sheet is named after its file alone, while
 * a SQLite table has its own name in the stem even when it is the only one.
 */
export function wantedViews(files: readonly string[]): WantedView[] {
  const wanted = files.flatMap((path) => {
    const kind = dataFileKind(path)!
    // The one undefined stands for the file itself, so that flatMap makes exactly one view of it.
    // A workbook with an empty list of sheets would get no view.
    const sheets = kind === 'xlsx' || kind === 'sqlite' ? sheetNames(path, kind) : [undefined]
    return sheets.map((sheet) => ({
      path,
      kind,
      sheet,
      isAlone: sheets.length === 1 && kind !== 'sqlite',
    }))
  })
  const names = uniqueViewNames(
    wanted.map(({ path, sheet = '', isAlone }) =>
      isAlone ? dataFileStem(path) : sheetViewStem(path, sheet),
    ),
  )
  return wanted.map(({ path, kind, sheet }, index) => ({ view: names[index]!, path, kind, sheet }))
}

/**
 * A failure here ends wantedViews for all files, since nothing catches it there. The original
 * error is kept as the cause.
 */
function sheetNames(path: string, kind: 'xlsx' | 'sqlite'): string[] {
  try {
    return kind === 'xlsx' ? xlsxSheetNames(path) : sqliteTableNames(path)
  } catch (error) {
    const why = error instanceof XlsxError ? error.message : friendlyError(error)
    throw new Error(`Could not read ${baseName(path)}: ${why}`, { cause: error })
  }
}

/** Returns what the user should know about how the file is read. */
export async function createView(
  connection: DuckDBConnection,
  { view, path, kind, sheet, misfits = [] }: WantedView,
  signal?: AbortSignal,
): Promise<Pick<ViewSource, 'linesAbove'>> {
  signal?.throwIfAborted()
  if (kind === 'sqlite' && sheet !== undefined) {
    // The table is copied under the view's name, so no view has to be created afterwards.
    await copySqliteTable(connection, { path, table: sheet, as: view }, signal)
    return {}
  }
  const reader = fileReader(path, kind, sheet)
  if (kind === 'csv' || kind === 'tsv') {
    const delimiter = kind === 'tsv' ? '\t' : undefined
    // For a file without rows nothing is found; the general reader then defines the view, and
    // linesAbove stays undefined.
    const found = await csvReader(connection, { path, view, delimiter, misfits, signal })
    await connection.run(createViewSql(view, found?.sql ?? reader))
    return { linesAbove: found?.linesAbove }
  }
  if (kind === 'json' || kind === 'ndjson') {
    const file = { path, view, kind, reader, misfits }
    // A failure only means that the general reader is used instead. Since the catch would swallow
    // an abort as well, the signal is asked again before the view is made.
    const found = await jsonReader(connection, file).catch(() => undefined)
    signal?.throwIfAborted()
    await connection.run(createViewSql(view, found ?? reader))
    return {}
  }
  await connection.run(createViewSql(view, reader))
  return {}
}

/** Sheets that cannot be read are left out, unless their workbook has no other. */
export async function createViews(
  create: (view: WantedView) => ReturnType<typeof createView>,
  wanted: readonly WantedView[],
): Promise<ViewSource[]> {
  const sources: ViewSource[] = []
  const firstFailures = new Map<string, string>()
  for (const source of wanted) {
    const { path, sheet } = source
    try {
      sources.push(await madeFrom(source, create))
    } catch (error) {
      const message = friendlyError(error)
      // Without a sheet there is nothing else of this file to show, so the whole call fails at
      // once. The failure of a sheet is only noted, and just the first one of each path is kept.
      if (sheet === undefined) throw unreadable(path, message)
      if (!firstFailures.has(path)) firstFailures.set(path, `${sheet}: ${message}`)
    }
  }
  // This has to wait for the end of the loop, as a later sheet of the same workbook may still
  // succeed. If sheets A and B both fail, the error names A.
  for (const [path, failure] of firstFailures) {
    if (!sources.some((source) => source.path === path)) throw unreadable(path, failure)
  }
  return sources
}

/** Creates a view and notes the state of its file first, so that any later change is noticed. */
export async function madeFrom(
  source: WantedView,
  create: (view: WantedView) => ReturnType<typeof createView>,
): Promise<ViewSource> {
  const { view, path, kind, sheet, misfits } = source
  const made = { state: await fileState(path), at: new Date() }
  const { linesAbove } = await create(source)
  // A file that has vanished in the meantime gives null here and no error.
  const bytes = statSync(path, { throwIfNoEntry: false })?.size ?? null
  return { view, path, kind, bytes, sheet, misfits, linesAbove, made }
}

function unreadable(path: string, why: string): Error {
  return duckdbError(`Could not read ${baseName(path)}: ${why}`)
}
