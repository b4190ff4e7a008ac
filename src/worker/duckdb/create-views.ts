// Makes each data file a view, and of a workbook each sheet. The tables of a SQLite file count as its sheets.

import type { DuckDBConnection } from '@duckdb/node-api'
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
import { copySqliteTable, sqliteTableNames } from './sqlite-tables'
import { XlsxError, xlsxSheetNames } from './xlsx-sheet-names'

export type WantedView = Omit<ViewSource, 'bytes'>

export function wantedViews(files: readonly string[]): WantedView[] {
  const wanted = files.flatMap((path) => {
    const kind = dataFileKind(path)!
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

function sheetNames(path: string, kind: 'xlsx' | 'sqlite'): string[] {
  try {
    return kind === 'xlsx' ? xlsxSheetNames(path) : sqliteTableNames(path)
  } catch (error) {
    const why = error instanceof XlsxError ? error.message : friendlyError(error)
    throw new Error(`Could not read ${baseName(path)}: ${why}`, { cause: error })
  }
}

export function createView(
  connection: DuckDBConnection,
  { view, path, kind, sheet }: WantedView,
): Promise<unknown> {
  return kind === 'sqlite' && sheet !== undefined
    ? copySqliteTable(connection, { path, table: sheet, as: view })
    : connection.run(createViewSql(view, path, kind, sheet))
}

/** Sheets that cannot be read are left out, unless their workbook has no other. */
export async function createViews(
  create: (view: WantedView) => Promise<unknown>,
  wanted: readonly WantedView[],
): Promise<ViewSource[]> {
  const sources: ViewSource[] = []
  const firstFailures = new Map<string, string>()
  for (const source of wanted) {
    const { view, path, kind, sheet } = source
    try {
      await create(source)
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
  return duckdbError(`Could not read ${baseName(path)}: ${csvReason(why) ?? why}`)
}

/** The notice shows one line, and DuckDB has the reason in the third: "This file is not utf-8 encoded." */
function csvReason(message: string): string | undefined {
  const found = /CSV Error on Line: (\d+)\n(?:Original Line:.*\n)?(.+)/.exec(message)
  return found ? `line ${found[1]}: ${found[2]}` : undefined
}
