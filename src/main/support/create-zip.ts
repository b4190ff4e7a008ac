// Writes a zip archive that every archive tool opens.

import { crc32, deflateRawSync } from 'node:zlib'

export interface ZipEntry {
  readonly name: string
  readonly data: Uint8Array
  readonly modifiedAt: Date
}

const LARGEST = 0xffffffff
const MOST_ENTRIES = 0xffff
const UTF8_NAMES = 0x0800
const VERSION = 20
const MADE_ON_UNIX = 0x0314
const REGULAR_FILE = 0x81a40000 // rw-r--r--

export function createZip(entries: readonly ZipEntry[]): Buffer {
  if (entries.length > MOST_ENTRIES) throw new Error('too many files for a zip archive')
  const names = new Set<string>()
  const local: Buffer[] = []
  const directory: Buffer[] = []
  let offset = 0
  for (const entry of entries) {
    const name = safeZipName(entry.name)
    if (names.has(name)) throw new Error(`duplicate zip entry: ${name}`)
    names.add(name)
    const { data } = entry
    const packed = deflateRawSync(data, { level: 9 })
    const isPacked = packed.length < data.length
    const written = isPacked ? packed : data
    if (Math.max(data.length, written.length) > LARGEST) throw new Error('file too large for zip')
    const nameBytes = Buffer.from(name)
    const { time, date } = dosDateTime(entry.modifiedAt)
    const common = [
      ...[u16(VERSION), u16(UTF8_NAMES), u16(isPacked ? 8 : 0), u16(time), u16(date)],
      ...[u32(crc32(data)), u32(written.length), u32(data.length), u16(nameBytes.length), u16(0)],
    ]
    local.push(u32(0x04034b50), ...common, nameBytes, Buffer.from(written))
    directory.push(
      ...[u32(0x02014b50), u16(MADE_ON_UNIX), ...common, u16(0), u16(0), u16(0)],
      ...[u32(REGULAR_FILE), u32(offset), nameBytes],
    )
    offset += 30 + nameBytes.length + written.length
  }
  const size = directory.reduce((sum, { length }) => sum + length, 0)
  if (offset + size > LARGEST) throw new Error('archive too large for zip')
  const count = u16(entries.length)
  const end = [u32(0x06054b50), u16(0), u16(0), count, count, u32(size), u32(offset), u16(0)]
  return Buffer.concat([...local, ...directory, ...end])
}

/** No name leads out of the folder that the archive is opened in. */
function safeZipName(name: string): string {
  const parts = name.replaceAll('\\', '/').split('/')
  const safe = parts.filter((part) => !['', '.', '..'].includes(part)).join('/')
  if (safe === '') throw new Error(`invalid zip entry name: ${JSON.stringify(name)}`)
  return safe
}

function dosDateTime(date: Date) {
  const year = Math.min(2107, Math.max(1980, date.getFullYear()))
  return {
    date: (year - 1980) * 512 + (date.getMonth() + 1) * 32 + date.getDate(),
    time: date.getHours() * 2048 + date.getMinutes() * 32 + Math.floor(date.getSeconds() / 2),
  }
}

function u16(value: number): Buffer {
  const bytes = Buffer.alloc(2)
  bytes.writeUInt16LE(value)
  return bytes
}

function u32(value: number): Buffer {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32LE(value)
  return bytes
}
