import { useCallback } from 'react'
import { maskWithin } from '../../../shared/masking/mask-within'
import { usePresentation } from './presentation-config'
import { useColumnMasking } from './use-column-masking'

/** For texts that are in no table: a value under a key may be a whole document with names of its own. */
export function useTextMasking(): (name: string, text: string) => string {
  const { active, style, rules } = usePresentation()
  const maskColumn = useColumnMasking(undefined)
  return useCallback(
    (name, text) => {
      if (!active) return text
      const masked = maskColumn(name, text)
      return masked === text ? String(maskWithin(text, { style, rules })) : masked
    },
    [active, style, rules, maskColumn],
  )
}
