// Fields of a request whose payload may have several shapes: each is taken when it makes sense, and is
// absent otherwise.

import { isRecord } from '../../shared/is-record'

export type Fields = Readonly<Record<string, unknown>>

/** Returns the payload's fields, or none when it is no record. */
export function obj(raw: unknown): Fields {
  return isRecord(raw) ? raw : {}
}

/** A number above 0, rounded down and cut to the cap; below 1 the field is absent. */
export function optCount(value: unknown, cap: number): number | undefined {
  if (typeof value !== 'number' || !Number.isFinite(value) || value < 1) return undefined
  return Math.min(Math.floor(value), cap)
}

export function optText(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined
}

export function requiredText(value: unknown, refusal: string): string {
  if (typeof value === 'string') return value
  throw new Error(refusal)
}
