// What the readers of the key types are told, and what each of them returns.

import type { RedisClient, Word } from './commands'

export interface KeyToRead {
  readonly client: RedisClient
  readonly key: Word
  readonly cursor: string | undefined // absent on the first page
  readonly count: number
  readonly match: string | undefined
  readonly reverse: boolean
  readonly memoryBytes: number | null
  readonly stop: AbortSignal | undefined
}

/** `Value` is the form that the type has among RedisValues. */
export interface ReadValue<Value = unknown> {
  readonly value: Value
  readonly nextCursor?: string | null
  readonly byteCapped?: true | undefined
}
