// Values as bytes and back, for the roads between processes that carry only bytes. What arrives is
// what was sent: dates, big integers, NaN, -0, undefined and byte arrays included, unlike in JSON.

import { addExtension, Packr } from 'msgpackr'

const packr = new Packr({
  useRecords: false, // reading records would compile code, which the page forbids
  variableMapSize: true, // otherwise a record ends at 65,535 fields
  useBigIntExtension: true, // otherwise a big integer ends at 64 bits
  useToJSON: false, // a JSON column may hold a field of that name
  bundleStrings: true, // halves the time that a result with many texts takes to open
} as ConstructorParameters<typeof Packr>[0])

export function encode(value: unknown): Uint8Array<ArrayBuffer> {
  return packr.pack(guarded(value)) as Uint8Array<ArrayBuffer>
}

/** Byte arrays in the result are views of the given bytes, not copies. */
export function decode(bytes: Uint8Array): unknown {
  return packr.unpack(bytes)
}

// The library would turn -0 into 0, rename a field called `__proto__`, and drop the byte-order mark
// at the start of a text, shifting the texts behind it. These few travel wrapped.
class Guarded {
  constructor(readonly content: null | string | [name: unknown, value: unknown][]) {}
}

addExtension({
  Class: Guarded,
  type: 1,
  write: ({ content }: Guarded) => content,
  read: (content: null | string | [name: string, value: unknown][]) => {
    if (content === null) return -0
    if (typeof content === 'string') return content.slice(1)
    return Object.fromEntries(content)
  },
})

const BYTE_ORDER_MARK = 0xfeff
const negativeZero = new Guarded(null)

// Returns the value itself, or a copy of the lists and records around what had to be wrapped.
function guarded(value: unknown): unknown {
  if (typeof value === 'string') {
    return value.charCodeAt(0) === BYTE_ORDER_MARK ? new Guarded(`.${value}`) : value
  }
  if (typeof value === 'number') return Object.is(value, -0) ? negativeZero : value
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return guardedList(value)
  if (value instanceof Date || ArrayBuffer.isView(value)) return value
  return guardedRecord(value as Record<string, unknown>)
}

function guardedList(list: unknown[]): unknown[] {
  let copy: unknown[] | undefined
  for (let index = 0; index < list.length; index++) {
    const item = guarded(list[index])
    if (Object.is(item, list[index])) continue
    copy ??= list.slice()
    copy[index] = item
  }
  return copy ?? list
}

function guardedRecord(record: Record<string, unknown>): unknown {
  const names = Object.keys(record)
  if (names.some((name) => name === '__proto__' || name.charCodeAt(0) === BYTE_ORDER_MARK)) {
    return new Guarded(names.map((name) => [guarded(name), guarded(record[name])]))
  }
  let copy: Record<string, unknown> | undefined
  for (const name of names) {
    const field = guarded(record[name])
    if (Object.is(field, record[name])) continue
    copy ??= { ...record }
    copy[name] = field
  }
  return copy ?? record
}
