// What an audience may see of the documents of a cluster, on the screen and in copies alike.

import { useMemo } from 'react'
import { prettyJson } from '../../../shared/json-text'
import { maskField, maskWithin } from '../../../shared/masking/mask-within'
import {
  usePresentation,
  type PresentationConfig,
} from '../../store/presentation/presentation-config'

export interface DocumentMasking {
  /** Masks the value of a field, which may hold objects and lists. */
  readonly field: (name: string, value: unknown) => unknown
  /** Masks a text that is shown for a value. The field and its value decide whether it is sensitive, not the text. */
  readonly shown: (name: string, value: unknown, text: string) => string
  /** Masks the sensitive fields within a document or an answer. */
  readonly whole: (value: unknown) => unknown
  /** Masks a JSON text, which is formatted anew if anything in it is masked. */
  readonly text: (text: string) => string
  /** Masks a JSON text that comes in pieces, and joins them. Without presentation mode they stay apart. */
  readonly pieces: (pieces: readonly string[]) => readonly string[]
}

export function useDocumentMasking(): DocumentMasking {
  const config = usePresentation()
  return useMemo(() => documentMasking(config), [config])
}

export function documentMasking({
  active,
  style,
  rules,
}: Omit<PresentationConfig, 'connectionId'>): DocumentMasking {
  if (!active) {
    return {
      field: (_name, value) => value,
      shown: (_name, _value, text) => text,
      whole: (value) => value,
      text: (text) => text,
      pieces: (pieces) => pieces,
    }
  }
  const options = { style, rules, byValue: true, refusals: true }
  const maskText = (text: string) => {
    const masked = String(maskWithin(text, options))
    return masked === text ? text : (prettyJson(masked) ?? masked)
  }
  return {
    field: (name, value) => maskField(name, value, options),
    shown(name, value, text) {
      const masked = maskField(name, value, options)
      const [before, after] = [JSON.stringify(value), JSON.stringify(masked)]
      return before === after ? text : typeof masked === 'string' ? masked : after
    },
    whole: (value) => maskWithin(value, options),
    text: maskText,
    pieces: (pieces) => [maskText(pieces.join(''))],
  }
}
