// A geometry as DuckDB itself writes it, such as POINT (8.5 47.3). Its client only hands over the bytes.

const NAMES = [
  'POINT',
  'LINESTRING',
  'POLYGON',
  'MULTIPOINT',
  'MULTILINESTRING',
  'MULTIPOLYGON',
  'GEOMETRYCOLLECTION',
]
const DIMENSIONS = ['', ' Z', ' M', ' ZM']

export function geometryText(bytes: Uint8Array): string {
  return new GeometryReader(bytes).whole()
}

class GeometryReader {
  readonly #view: DataView
  #at = 0

  constructor(bytes: Uint8Array) {
    this.#view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  }

  whole(): string {
    const { kind, dimensions } = this.#header()
    const content = this.#content(kind, dimensions)
    return `${NAMES[kind - 1]}${DIMENSIONS[dimensions]} ${content}`
  }

  /** The kind is followed in thousands by the dimensions beside x and y. */
  #header(): { kind: number; dimensions: number } {
    this.#at++ // the order of the bytes, which is always the same here
    const code = this.#count()
    return { kind: code % 1_000, dimensions: Math.floor(code / 1_000) }
  }

  #content(kind: number, dimensions: number): string {
    const position = () => this.#position(dimensions)
    const line = () => this.#list(position)
    // The members of a collection have headers of their own.
    const member = () => {
      const header = this.#header()
      return this.#content(header.kind, header.dimensions)
    }
    switch (kind) {
      case 1: {
        const text = position()
        return text.startsWith('NaN') ? 'EMPTY' : `(${text})`
      }
      case 2:
        return line()
      case 3:
        return this.#list(line)
      case 4:
        return this.#list(() => member().replace(/^\((.*)\)$/, '$1'))
      case 7:
        return this.#list(() => this.whole())
      default:
        return this.#list(member)
    }
  }

  #list(item: () => string): string {
    const count = this.#count()
    return count === 0 ? 'EMPTY' : `(${Array.from({ length: count }, item).join(', ')})`
  }

  #position(dimensions: number): string {
    const length = [2, 3, 3, 4][dimensions]
    return Array.from({ length: length! }, () => {
      this.#at += 8
      return this.#view.getFloat64(this.#at - 8, true)
    }).join(' ')
  }

  #count(): number {
    this.#at += 4
    return this.#view.getUint32(this.#at - 4, true)
  }
}
