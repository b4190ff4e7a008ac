// How MySQL's values become the columns and cells of a result, and ours its parameters. Only what a cell can
// hold exactly is converted; decimals, dates, JSON and long integers stay the text that the server wrote.

import type { FieldPacket, TypeCastField, TypeCastNext } from 'mysql2'
import type { ColumnMeta, Row } from '../../shared/results/query-result'

export type ReadCell = (field: TypeCastField, read: TypeCastNext) => unknown

export const readCell: ReadCell = (field, read) => {
  const value = readExactCell(field, read)
  const isShortInteger =
    field.type === 'LONGLONG' && typeof value === 'string' && /^-?\d{1,15}$/.test(value)
  return isShortInteger ? Number(value) : value
}

/** For files, where a column of 64-bit integers had better be of one kind throughout. */
export const readExactCell: ReadCell = (field, read) => {
  if (field.type === VECTOR) return vectorCell(field.buffer())
  // The client would take a geometry apart, and its pieces could not be written back.
  const value = field.type === 'GEOMETRY' ? field.buffer() : read()
  if (value instanceof Uint8Array) return `\\x${Buffer.from(value).toString('hex')}`
  // Written back as the text '0', the year 0000 would become 2000.
  return field.type === 'YEAR' && value === 0 ? '0000' : value
}

/** The numbers of MySQL 9's vectors, in as few digits as tell them apart. */
function vectorCell(bytes: Buffer | null): number[] | null {
  if (!bytes) return null
  return Array.from({ length: bytes.length / 4 }, (_, index) => {
    const exact = bytes.readFloatLE(index * 4)
    for (let digits = 6; digits < 9; digits++) {
      const short = Number(exact.toPrecision(digits))
      if (Math.fround(short) === exact) return short
    }
    return exact
  })
}

export function toColumn(field: FieldPacket): ColumnMeta {
  const { name, orgName, columnType = 0, characterSet } = field
  const isBinary = characterSet === BINARY
  const dataTypeName = (isBinary && binaryTypeNames[columnType]) || typeNames[columnType] || ''
  const isAlias = orgName !== undefined && orgName !== '' && orgName !== name
  return {
    name,
    dataTypeID: columnType,
    dataTypeName,
    ...(isAlias && { sourceName: orgName }),
  }
}

/**
 * The ZEROFILL columns, by their places, and how wide they are. The client reads a postcode's 01067 as the number
 * 1067, so `withZeros` has to write the zeros again.
 */
export function zeroFilledColumns(
  fields: readonly FieldPacket[] = [],
): ReadonlyMap<number, number> {
  const widths = fields.map(({ flags, columnType, columnLength = 0 }, index) => {
    const isFilled = Number(flags) & ZEROFILL && INTEGERS.includes(columnType)
    return isFilled ? [[index, columnLength] as const] : []
  })
  return new Map(widths.flat())
}

export function withZeros(row: Row, widths: ReadonlyMap<number, number>): Row {
  for (const [index, width] of widths) {
    const value = row[index]
    if (value !== null) row[index] = String(value).padStart(width, '0')
  }
  return row
}

/** Lists and records go into JSON columns, and everything else as it is. */
export function toParameter(value: unknown): unknown {
  if (value === undefined) return null
  if (typeof value === 'boolean') return value ? 1 : 0
  const isPlain = typeof value !== 'object' || value === null || value instanceof Date
  if (isPlain) return value
  if (!ArrayBuffer.isView(value)) return JSON.stringify(value)
  return Buffer.from(value.buffer, value.byteOffset, value.byteLength)
}

const BINARY = 63
const ZEROFILL = 0x40 // also set for each YEAR
const INTEGERS: readonly unknown[] = [1, 2, 3, 8, 9] // decimals arrive as texts, with their zeros
const VECTOR = 'VECTOR' as TypeCastField['type'] // which the client's types do not know yet

const typeNames: Record<number, string> = {
  0: 'decimal',
  1: 'tinyint',
  2: 'smallint',
  3: 'int',
  4: 'float',
  5: 'double',
  7: 'timestamp',
  8: 'bigint',
  9: 'mediumint',
  10: 'date',
  11: 'time',
  12: 'datetime',
  13: 'year',
  15: 'varchar',
  16: 'bit',
  242: 'vector',
  245: 'json',
  246: 'decimal',
  247: 'enum',
  248: 'set',
  249: 'text',
  250: 'text',
  251: 'text',
  252: 'text',
  253: 'varchar',
  254: 'char',
  255: 'geometry',
}

// The same numbers stand for texts and for bytes; the character set tells them apart.
const binaryTypeNames: Record<number, string> = {
  249: 'blob',
  250: 'blob',
  251: 'blob',
  252: 'blob',
  253: 'binary',
  254: 'binary',
}
