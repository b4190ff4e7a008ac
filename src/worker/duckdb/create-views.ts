// Makes each data file a view, and of a workbook each sheet.

import { statSync } from 'node:fs'
import { createViewSql } from '../../shared/data-files/create-view-sql'
import { baseName, dataFileKind } from '../../shared/data-files/data-file-kind'
import {
  dataFileStem,
  sheetViewStem,
  uniqueViewNames,
} from '../../shared/data-files/data-file-names'
import { duckdbError, friendlyError } from './duckdb-error'
import type { ViewSource } from './introspect'
import { XlsxError, xlsxSheetNames } from './xlsx-sheet-names'

export type WantedView = Omit<ViewSource, 'bytes'>

export function wantedViews(files: readonly string[]): WantedView[] {
  const wanted = files.flatMap((path) => {
    const kind = dataFileKind(path)!
    const sheets = kind === 'xlsx' ? sheetNames(path) : [undefined]
    return sheets.map((sheet) => ({ path, kind, sheet, isAlone: sheets.length === 1 }))
  })
  const names = uniqueViewNames(
    wanted.map(({ path, sheet = '', isAlone }) =>
      isAlone ? dataFileStem(path) : sheetViewStem(path, sheet),
    ),
  )
  return wanted.map(({ path, kind, sheet }, index) => ({ view: names[index]!, path, kind, sheet }))
}

function sheetNames(path: string): string[] {
  try {
    return xlsxSheetNames(path)
  } catch (error) {
    const why = error instanceof XlsxError ? error.message : friendlyError(error)
    throw new Error(`Could not read ${baseName(path)}: ${why}`, { cause: error })
  }
}

/** Sheets that cannot be read are left out, unless their workbook has no other. */
export async function createViews(
  run: (sql: string) => Promise<unknown>,
  wanted: readonly WantedView[],
): Promise<ViewSource[]> {
  const sources: ViewSource[] = []
  const firstFailures = new Map<string, string>()
  for (const { view, path, kind, sheet } of wanted) {
    try {
      await run(createViewSql(view, path, kind, sheet))
      const bytes = statSync(path, { throwIfNoEntry: false })?.size ?? null
      sources.push({ view, path, kind, bytes, sheet })
    } catch (error) {
      const message = friendlyError(error)
      if (sheet === undefined) throw unreadable(path, message)
      if (!firstFailures.has(path)) firstFailures.set(path, `${sheet}: ${message}`)
    }
  }
  for (const [path, failure] of firstFailures) {
    if (!sources.some((source) => source.path === path)) throw unreadable(path, failure)
  }
  return sources
}

function unreadable(path: string, why: string): Error {
  return duckdbError(`Could not read ${baseName(path)}: ${why}`)
}
