// Which sheets does an Excel workbook have? DuckDB reads one sheet at a time and has to be told its name.
// Only the end of the file and its index of sheets are read, whatever its size.

import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import { inflateRawSync } from 'node:zlib'

const MAX_WORKBOOK_BYTES = 8 * 1_024 * 1_024

const END_SIGNATURE = 0x06054b50
const END_BYTES = 22
const MAX_COMMENT_BYTES = 0xffff
const ENTRY_SIGNATURE = 0x02014b50
const ENTRY_BYTES = 46
const LOCAL_SIGNATURE = 0x04034b50
const LOCAL_BYTES = 30
/**
 * A 32-bit field full of ones says that the real value is in a ZIP64 record, which is not read
 * here.
 */
const ZIP64 = 0xffffffff

/** Its message is meant for the user, after "Could not read <file>: ". */
export class XlsxError extends Error {
  override readonly name = 'XlsxError'
}

interface Entry {
  readonly name: string
  readonly method: number
  readonly compressedSize: number
  readonly size: number
  readonly localOffset: number
}

/** In the order of the workbook, without hidden sheets unless there are no others. */
export function xlsxSheetNames(path: string): string[] {
  const file = openSync(path, 'r')
  try {
    const entries = directoryOf(file, fstatSync(file).size)
    const workbook =
      entries.find(({ name }) => name.toLowerCase() === 'xl/workbook.xml') ??
      entries.find(({ name }) => /(^|\/)workbook\.xml$/i.test(name))
    if (!workbook) throw new XlsxError('not an .xlsx workbook (no sheet index)')
    const names = sheetsOf(contentOf(file, workbook).toString('utf8'))
    if (names.length === 0) throw new XlsxError('the workbook has no sheets')
    return names
  } finally {
    closeSync(file)
  }
}

function directoryOf(file: number, fileSize: number): Entry[] {
  // The end record is 22 bytes plus a comment of up to 65,535, so it begins within the last 65,557
  // bytes.
  const tailBytes = Math.min(fileSize, END_BYTES + MAX_COMMENT_BYTES)
  const tail = readAt(file, fileSize - tailBytes, tailBytes)
  // Searches backwards from the last place where the record fits. A file under 22 bytes starts
  // below zero and gets the same error as one without the record.
  let end = tail.length - END_BYTES
  while (end >= 0 && tail.readUInt32LE(end) !== END_SIGNATURE) end--
  if (end < 0) throw new XlsxError('not an .xlsx workbook (no zip directory found)')
  const count = tail.readUInt16LE(end + 10)
  const size = tail.readUInt32LE(end + 12)
  const offset = tail.readUInt32LE(end + 16)
  if (size === ZIP64 || offset === ZIP64) {
    throw new XlsxError('workbooks over 4 GB are not supported')
  }
  // Checked before the read, since readAt allocates as many bytes as the file claims.
  if (offset + size > fileSize) throw damaged()

  const directory = readAt(file, offset, size)
  const entries: Entry[] = []
  for (let at = 0; entries.length < count && at + ENTRY_BYTES <= directory.length;) {
    if (directory.readUInt32LE(at) !== ENTRY_SIGNATURE) throw damaged()
    const nameEnd = at + ENTRY_BYTES + directory.readUInt16LE(at + 28)
    entries.push({
      name: directory.toString('utf8', at + ENTRY_BYTES, nameEnd),
      method: directory.readUInt16LE(at + 10),
      compressedSize: directory.readUInt32LE(at + 20),
      size: directory.readUInt32LE(at + 24),
      localOffset: directory.readUInt32LE(at + 42),
    })
    // Name, extra field and comment follow the 46 fixed bytes, each with a length of its own:
    // lengths of 15, 0 and 0 put the next entry 61 bytes on.
    at = nameEnd + directory.readUInt16LE(at + 30) + directory.readUInt16LE(at + 32)
  }
  return entries
}

function contentOf(file: number, { method, compressedSize, size, localOffset }: Entry): Buffer {
  if (Math.max(size, compressedSize) > MAX_WORKBOOK_BYTES) {
    throw new XlsxError('the workbook index is too large')
  }
  const header = readAt(file, localOffset, LOCAL_BYTES)
  if (header.length < LOCAL_BYTES || header.readUInt32LE(0) !== LOCAL_SIGNATURE) throw damaged()
  // The lengths are taken from the local header, as its extra field may differ from the
  // directory's. The sizes come from the directory, because a zip written as a stream may leave
  // them zero here.
  const start = localOffset + LOCAL_BYTES + header.readUInt16LE(26) + header.readUInt16LE(28)
  const bytes = readAt(file, start, compressedSize)
  if (method === 0) return bytes
  // The size in the directory may be untrue, so the output is limited as well.
  if (method === 8) return inflateRawSync(bytes, { maxOutputLength: MAX_WORKBOOK_BYTES })
  throw new XlsxError('the workbook uses an unsupported compression method')
}

function sheetsOf(workbookXml: string): string[] {
  const all: string[] = []
  const visible: string[] = []
  // The space required after the name keeps out sheets and sheetView, and a prefix such as x: may
  // stand before it.
  for (const [, attributes = ''] of workbookXml.matchAll(
    /<(?:[A-Za-z_][\w.-]*:)?sheet\s([^<>]*)>/g,
  )) {
    const name = decodeXml(attribute(attributes, 'name') ?? '')
    if (name === '') continue
    all.push(name)
    if (!/^(very)?hidden$/i.test(attribute(attributes, 'state') ?? '')) visible.push(name)
  }
  return visible.length > 0 ? visible : all
}

function attribute(attributes: string, name: string): string | undefined {
  // The name has to follow a space or the start, so that codename= is not taken for name=.
  const found = new RegExp(`(?:^|\\s)${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`).exec(attributes)
  return found?.[1] ?? found?.[2]
}

const entities: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

function decodeXml(text: string): string {
  // A single pass decodes nothing twice: &amp;lt; becomes &lt; and goes no further. Entities with
  // other names stay as they are.
  return text.replace(
    /&(?:(amp|lt|gt|quot|apos)|#(\d+)|#x([\da-f]+));/gi,
    (_, entity?: string, decimal?: string, hexadecimal?: string) => {
      if (entity) return entities[entity.toLowerCase()]!
      const code = decimal ? parseInt(decimal, 10) : parseInt(hexadecimal!, 16)
      // String.fromCodePoint throws above 0x10ffff, so such a number gives nothing, as zero does.
      return code >= 1 && code <= 0x10ffff ? String.fromCodePoint(code) : ''
    },
  )
}

function readAt(file: number, position: number, length: number): Buffer {
  const bytes = Buffer.alloc(length)
  // A read past the end of the file gives fewer bytes than asked for, which contentOf checks for
  // its header.
  return bytes.subarray(0, readSync(file, bytes, 0, length, position))
}

function damaged(): XlsxError {
  return new XlsxError('the workbook is damaged')
}
