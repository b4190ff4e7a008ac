// What are the views of opened files and the attached connections called? Names that need no quotes
// in a query, made from what the user knows them by.

import { baseName, COMPRESSED } from './data-file-kind'

export function dataFileStem(path: string): string {
  const name = baseName(path).replace(COMPRESSED, '')
  const dot = name.lastIndexOf('.')
  return cleaned(dot > 0 ? name.slice(0, dot) : name).slice(0, 60) || 'data'
}

export function sheetViewStem(path: string, sheet: string): string {
  const sheetStem = cleaned(sheet).slice(0, 40)
  const fileStem = dataFileStem(path)
  return sheetStem ? `${fileStem}_${sheetStem}`.slice(0, 80) : fileStem
}

/** One name for each stem; those that differ only in letter case count as equal. */
export function uniqueViewNames(
  stems: readonly string[],
  reserved: readonly string[] = [],
): string[] {
  const taken = new Set(reserved.map((name) => name.toLowerCase()))
  return stems.map((stem) => {
    const name = freeName(stem, taken)
    taken.add(name.toLowerCase())
    return name
  })
}

export function viewNamesFor(paths: readonly string[], reserved: readonly string[] = []): string[] {
  return uniqueViewNames(paths.map(dataFileStem), reserved)
}

/** The catalog name of an attached connection. */
export function attachAlias(connectionName: string, taken: readonly string[] = []): string {
  const name = cleaned(connectionName)
  const stem = name ? `pg_${name}`.slice(0, 40) : 'pg'
  return freeName(stem, new Set(taken.map((other) => other.toLowerCase())))
}

function cleaned(name: string): string {
  return name.replace(/\W+/g, '_').replace(/^_+|(?<!_)_+$/g, '')
}

function freeName(stem: string, taken: ReadonlySet<string>): string {
  let name = stem
  for (let number = 2; taken.has(name.toLowerCase()); number++) name = `${stem}_${number}`
  return name
}
