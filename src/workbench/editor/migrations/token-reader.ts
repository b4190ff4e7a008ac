// Reads the tokens of one statement from left to right, the way a person reads DDL: "is the next word ADD?
// Then what follows is a column."

import type { DmlToken } from '../../../shared/sql/tokenize'

export interface RelationName {
  readonly schema?: string | undefined
  readonly name: string
  readonly text: string // as written, with its quotes
}

export class TokenReader {
  private at = 0

  constructor(
    readonly sql: string,
    private readonly tokens: readonly DmlToken[],
  ) {}

  get next(): DmlToken | undefined {
    return this.tokens[this.at]
  }

  /** Where the next token begins; at the end, where the last one ended. */
  get offset(): number {
    return this.next?.start ?? this.lastEnd
  }

  /** Where the last token that was read ended. */
  get lastEnd(): number {
    return this.tokens[this.at - 1]?.end ?? this.tokens[0]?.start ?? 0
  }

  get end(): number {
    return this.tokens.at(-1)?.end ?? 0
  }

  /** Whether these words come next. They are given in lower case, and signs count as words. */
  sees(...words: string[]): boolean {
    return words.every((word, index) => this.tokens[this.at + index]?.lower === word)
  }

  /** Reads these words, if they come next. */
  take(...words: string[]): boolean {
    const sees = this.sees(...words)
    if (sees) this.at += words.length
    return sees
  }

  skip(): void {
    this.at++
  }

  /** Reads up to one of these words outside parentheses, or to the end. At least one token is read. */
  skipTo(words: ReadonlySet<string>): void {
    const { next } = this
    if (!next) return
    do this.at++
    while (this.next && !(this.next.depth === next.depth && isOneOf(this.next, words)))
  }

  name(): string | undefined {
    const { next } = this
    if (next?.type !== 'word' && next?.type !== 'qident') return undefined
    this.at++
    return next.type === 'word' ? next.lower : next.text.slice(1, -1).replaceAll('""', '"')
  }

  relation(): RelationName | undefined {
    const start = this.offset
    let name = this.name()
    let schema: string | undefined
    while (name !== undefined && this.take('.')) {
      schema = name
      name = this.name()
    }
    if (name === undefined) return undefined
    return { schema, name, text: this.sql.slice(start, this.lastEnd) }
  }

  relations(): RelationName[] {
    const relations: RelationName[] = []
    do {
      this.take('only')
      const relation = this.relation()
      if (!relation) break
      relations.push(relation)
      this.take('*')
    } while (this.take(','))
    return relations
  }

  /** What stands within the parentheses that open here, as a reader of its own. */
  group(): TokenReader | undefined {
    const open = this.next
    if (open?.lower !== '(') return undefined
    const start = ++this.at
    while (this.next && !(this.next.lower === ')' && this.next.depth === open.depth)) this.at++
    return new TokenReader(this.sql, this.tokens.slice(start, this.at++))
  }

  /** The rest, cut at the commas outside parentheses. */
  items(): TokenReader[] {
    const items: TokenReader[] = []
    const depth = this.next?.depth
    while (this.next) {
      const start = this.at
      while (this.next && !(this.next.lower === ',' && this.next.depth === depth)) this.at++
      items.push(new TokenReader(this.sql, this.tokens.slice(start, this.at++)))
    }
    return items
  }

  /** Whether the word stands anywhere in what is left. */
  has(word: string): boolean {
    return this.tokens.some(({ lower }, index) => index >= this.at && lower === word)
  }
}

function isOneOf({ type, lower }: DmlToken, words: ReadonlySet<string>): boolean {
  return type !== 'string' && type !== 'qident' && words.has(lower)
}
