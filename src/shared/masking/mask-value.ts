// What may be seen of a sensitive value: enough to tell two of them apart, and never the whole.

import type { MaskStyle } from '../settings/settings-shape'
import type { SensitiveKind } from './sensitive-name'
import { isEmail } from './sensitive-values'

const FULL = '•••'

export function maskValue<Text extends string | null | undefined>(
  text: Text,
  kind: SensitiveKind,
  style: MaskStyle = 'initial',
): Text | string {
  if (!text) return text
  if (style === 'full' || kind === 'password' || kind === 'secret') return FULL
  if (kind === 'email' || (kind === 'custom' && isEmail(text))) return maskEmail(text, style)
  if (kind === 'ip') return maskIp(text.trim())
  if (style === 'last4' || NUMBERS.has(kind)) return maskNumber(text)
  return firstLetter(text.trim()) + FULL
}

const NUMBERS = new Set<SensitiveKind>(['card', 'iban', 'phone', 'ssn'])

function maskEmail(text: string, style: MaskStyle): string {
  const at = text.lastIndexOf('@')
  if (at <= 0) return FULL
  const domain = text.slice(at)
  // A short document with one address in it passes for an address, and more secrets may follow there.
  const shown = /["{}]/.test(domain) ? '' : domain
  return (style === 'initial' ? firstLetter(text) : '') + FULL + shown
}

/** An address may carry the length of its network, and one of IPv6 may end in one of IPv4. */
function maskIp(text: string): string {
  const tail = text.slice(text.lastIndexOf(':') + 1)
  const [, last] = /^(?:\d{1,3}\.){3}(\d{1,3}(?:\/\d+)?)$/.exec(tail) ?? []
  if (last !== undefined) return `${FULL}.${FULL}.${FULL}.${last}`
  return tail === text ? FULL : `${FULL}:${tail}`
}

function maskNumber(text: string): string {
  const tail = text.replace(/[^a-z\d]/gi, '').slice(-4)
  return tail.length === 4 && text.length >= 6 ? `•••• ${tail}` : FULL
}

function firstLetter(text: string): string {
  const [first = ''] = text // not half of a character that takes two code units
  return first
}
