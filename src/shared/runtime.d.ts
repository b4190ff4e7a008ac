// The few globals that Node and browsers have in common. Nothing else of either may be used here.

declare const console: {
  log(...values: unknown[]): void
  warn(...values: unknown[]): void
  error(...values: unknown[]): void
}

/**
 * Browsers return a number and Node an object, hence `unknown`: the result is good for nothing but
 * clearTimeout.
 */
declare function setTimeout(callback: () => void, milliseconds?: number): unknown
declare function clearTimeout(timer: unknown): void
declare function queueMicrotask(callback: () => void): void
declare function structuredClone<T>(value: T): T
declare function atob(base64: string): string
/**
 * Takes one character per byte and throws on any above 0xff, so other text must be encoded to
 * bytes first.
 */
declare function btoa(bytes: string): string

declare const performance: { now(): number }
declare const crypto: {
  randomUUID(): `${string}-${string}-${string}-${string}-${string}`
  /**
   * Fills the given array in place and returns the same one; more than 65,536 bytes at once throw.
   */
  getRandomValues<T extends Uint8Array>(bytes: T): T
}

declare class TextEncoder {
  encode(text?: string): Uint8Array<ArrayBuffer>
}
declare class TextDecoder {
  constructor(label?: string, options?: { fatal?: boolean; ignoreBOM?: boolean })
  /**
   * With `stream`, a character cut at the end of the bytes is held back for the next call.
   */
  decode(bytes?: ArrayBufferView | ArrayBuffer, options?: { stream?: boolean }): string
}

declare class URLSearchParams {
  constructor(init?: string | Record<string, string> | Iterable<[string, string]>)
  get(name: string): string | null
  getAll(name: string): string[]
  has(name: string): boolean
  set(name: string, value: string): void
  append(name: string, value: string): void
  delete(name: string): void
  toString(): string
  [Symbol.iterator](): IterableIterator<[string, string]>
}
declare class URL {
  /**
   * Throws on a text that is no URL, where canParse returns false.
   */
  constructor(url: string, base?: string | URL)
  static canParse(url: string, base?: string): boolean
  href: string
  readonly origin: string
  protocol: string
  username: string
  password: string
  host: string
  hostname: string
  port: string
  pathname: string
  search: string
  /**
   * Changes made here show in `search` and `href` at once.
   */
  readonly searchParams: URLSearchParams
  hash: string
  toString(): string
}
