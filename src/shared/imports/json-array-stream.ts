// Cuts a JSON file that holds one array of objects into the texts of its objects, so that a file of
// any size can be read with one object in memory. Whoever parses an object checks it.

export class JsonArrayStream {
  /** The objects that the latest piece completed. When `push` throws, these come before the fault. */
  completed: string[] = []

  private state: 'before' | 'between' | 'inside' | 'after' = 'before'
  private element = ''
  private depth = 0
  private inString = false
  private escaped = false // the next piece begins with a character that a backslash escapes

  /** The texts of the objects that this piece of the file completes. */
  push(chunk: string): string[] {
    const elements: string[] = (this.completed = [])
    let at = 0
    while (at < chunk.length) {
      if (this.state !== 'inside') {
        at = this.readOutside(chunk, at)
        continue
      }
      const end = this.endOfElement(chunk, at)
      this.element += chunk.slice(at, end)
      at = end
      if (this.depth > 0) continue
      elements.push(this.element)
      this.element = ''
      this.state = 'between'
    }
    return elements
  }

  end(): void {
    if (this.state === 'before') throw new Error('The file is empty')
    if (this.state !== 'after') throw new Error('The JSON array is not closed')
  }

  private readOutside(chunk: string, start: number): number {
    NOT_BLANK.lastIndex = start
    const character = NOT_BLANK.exec(chunk)?.[0]
    if (character === undefined) return chunk.length
    const at = NOT_BLANK.lastIndex
    if (this.state === 'after') throw new Error('Unexpected content after the closing ]')
    if (this.state === 'before') {
      if (character === '{') {
        throw new Error('Expected a JSON array of objects (or NDJSON), found a single object')
      }
      if (character !== '[') throw new Error('Expected a JSON array of objects')
      this.state = 'between'
      return at
    }
    if (character === ',') return at
    if (character === ']') {
      this.state = 'after'
      return at
    }
    if (character !== '{') throw new Error('Every array element must be an object')
    this.state = 'inside'
    return at - 1 // the brace belongs to the object
  }

  /** Where the open object ends in this piece, or the end of the piece. */
  private endOfElement(chunk: string, start: number): number {
    let at = start
    if (this.escaped) {
      this.escaped = false
      at++
    }
    while (at < chunk.length) {
      const next = this.inString ? QUOTE_OR_BACKSLASH : QUOTE_OR_BRACKET
      next.lastIndex = at
      const character = next.exec(chunk)?.[0]
      if (character === undefined) return chunk.length
      at = next.lastIndex
      if (character === '"') this.inString = !this.inString
      else if (character === '\\') {
        this.escaped = at === chunk.length
        at++
      } else if (character === '{' || character === '[') this.depth++
      else if (--this.depth === 0) return at
    }
    return chunk.length
  }
}

const NOT_BLANK = /\S/g
const QUOTE_OR_BACKSLASH = /["\\]/g
const QUOTE_OR_BRACKET = /["{}[\]]/g
