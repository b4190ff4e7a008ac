import { useCallback } from 'react'
import { maskValue } from '../../../shared/masking/mask-value'
import { maskWithin } from '../../../shared/masking/mask-within'
import { resolveMaskedColumns } from '../../../shared/masking/masked-columns'
import { usePresentation } from './presentation-config'

/**
 * Masks texts that belong to no table, such as the value under a key. It may be a whole
 * document with names of its own.
 */
export function useTextMasking(): (name: string, text: string) => string {
  const { active, style, rules } = usePresentation()
  return useCallback(
    (name, text) => {
      if (!active) return text
      const samples = isDocumentText(text) ? [] : [text]
      const mask = resolveMaskedColumns([{ name }], () => samples, rules).get(0)
      return mask ? maskValue(text, mask.kind, style) : String(maskWithin(text, { style, rules }))
    },
    [active, style, rules],
  )
}

/**
 * Whether the text is a document, whose parts are masked one by one. As a whole, a short document with an
 * address in it would pass for an address.
 */
export function isDocumentText(value: unknown): boolean {
  return typeof value === 'string' && /^\s*[[{]/.test(value)
}
