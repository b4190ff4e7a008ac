// The table of contents of a backup folder: which file belongs to what? Read as pg_restore reads it, so that nothing
// can be written that means one thing here and another there.

export interface ArchiveEntries {
  readonly minorVersion: number // of the format, whose major version is 1
  readonly entries: readonly ArchiveEntry[]
}

interface ArchiveEntry {
  readonly kind: string // such as "TABLE DATA" or "BLOBS"
  readonly fileName: string // empty for what has no data
}

const OLDEST = 12 // the first with backup folders
const NEWEST = 16
const INTEGER_BYTES = 4 // on every machine that PostgreSQL runs on

/** Returns undefined for everything that pg_dump does not write. */
export function readArchiveEntries(bytes: Buffer): ArchiveEntries | undefined {
  try {
    return read(new ArchiveReader(bytes))
  } catch (error) {
    if (error instanceof RangeError) return undefined // the file ends too early
    throw error
  }
}

function read(reader: ArchiveReader): ArchiveEntries | undefined {
  const [magic, major, minor] = [reader.text(5), reader.byte(), reader.byte()]
  reader.byte() // the revision
  if (magic !== 'PGDMP' || major !== 1 || minor < OLDEST || minor > NEWEST) return undefined
  if (reader.byte() !== INTEGER_BYTES) return undefined
  reader.text(2) // the size of offsets, and the format
  if (minor >= 15) reader.byte()
  else reader.integer() // the compression
  for (let part = 0; part < 7; part++) reader.integer() // the time of the backup
  for (let name = 0; name < 3; name++) reader.string() // the database, the versions of server and pg_dump

  const entries = Array.from({ length: reader.integer() }, () => {
    reader.integer() // its number
    reader.integer() // whether it has data
    for (let text = 0; text < 3; text++) reader.string() // the numbers of its kind and itself, its name
    const kind = reader.string() ?? ''
    reader.integer() // the section
    // The statements that create, drop and fill it, its schema and its tablespace.
    for (let text = 0; text < 5; text++) reader.string()
    if (minor >= 14) reader.string() // the access method
    if (minor >= 16) reader.integer() // the kind of relation
    reader.string() // the owner
    reader.string() // whether it has OIDs
    while (reader.string() !== null); // what it depends on
    return { kind, fileName: reader.string() ?? '' }
  })
  return { minorVersion: minor, entries }
}

/** Throws a RangeError at the end of the bytes, and for numbers and texts that pg_dump never writes. */
class ArchiveReader {
  #place = 0

  constructor(private readonly bytes: Buffer) {}

  byte(): number {
    return this.bytes.readUInt8(this.#place++)
  }

  integer(): number {
    const isNegative = this.byte()
    const size = this.bytes.readInt32LE(this.#place)
    if (isNegative > 1 || size < 0) throw new RangeError('No number of pg_dump.')
    this.#place += INTEGER_BYTES
    return isNegative ? -size : size
  }

  /** Null where there is none, which differs from an empty one. */
  string(): string | null {
    const length = this.integer()
    return length < 0 ? null : this.text(length)
  }

  text(length: number): string {
    const end = this.#place + length
    if (end > this.bytes.length) throw new RangeError('The text goes beyond the end.')
    const text = this.bytes.toString('latin1', this.#place, end)
    if (text.includes('\0')) throw new RangeError('pg_restore would read only a part of the text.')
    this.#place = end
    return text
  }
}
