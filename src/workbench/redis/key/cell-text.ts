// How an element of a key is shown: a text as it is, bytes with escapes, and of a large one the beginning.

import { byteSize } from '../../../shared/byte-size'
import { escapeBytes } from '../../../shared/redis/escape-bytes'
import type { RedisCell } from '../../../shared/redis/records'
import { base64ToBytes } from '../../grid/cells/binary-text'

const FIRST_CHARS = 400

export function cellText(cell: RedisCell): string {
  if (cell === null || typeof cell === 'string') return cell ?? ''
  const text = '$binary' in cell ? escapeBytes(cellBytes(cell)) : cell.$text
  return cell.$truncated ? `${text}… (${fmtSize(cell.$bytes)})` : text
}

/** Returns the beginning of an element, for a row of a table. */
export function cellStart(cell: RedisCell): string {
  if (cell === null || typeof cell === 'string') return (cell ?? '').slice(0, FIRST_CHARS)
  if ('$text' in cell) return cell.$text.slice(0, FIRST_CHARS)
  const head = cell.$binary.slice(0, FIRST_CHARS) // whole groups of four characters, three bytes each
  return escapeBytes(cellBytes({ ...cell, $binary: head })).slice(0, FIRST_CHARS)
}

/** Returns the size of an element that is no plain text, and whether it is binary or only a preview. */
export function cellNote(cell: RedisCell): string | undefined {
  if (cell === null || typeof cell === 'string') return undefined
  const size = fmtSize(cell.$bytes)
  const notes = ['$binary' in cell && 'binary', cell.$truncated ? `preview of ${size}` : size]
  return notes.filter(Boolean).join(' · ')
}

/** Whether the element can be edited as text, unlike bytes and previews. */
export function isEditableCell(cell: RedisCell | undefined): cell is string {
  return typeof cell === 'string'
}

export function isBinaryCell(cell: RedisCell): boolean {
  return typeof cell === 'object' && cell !== null && '$binary' in cell
}

export function cellBytes(cell: RedisCell): Uint8Array {
  if (cell === null || typeof cell === 'string') return new TextEncoder().encode(cell ?? '')
  return '$binary' in cell
    ? (base64ToBytes(cell.$binary) ?? new Uint8Array())
    : new TextEncoder().encode(cell.$text)
}

function fmtSize(bytes: number): string {
  return byteSize(bytes, { units: ['KiB', 'MiB'], decimals: () => 1 })
}
