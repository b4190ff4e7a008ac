/*
 * Masks a value and shows its JSON as plain answer text, or an empty text for undefined.
 */
import { useMemo } from 'react'
import { AnswerText } from './answer-text'
import { useDocumentMasking } from './documents/document-masking'

export function JsonBody({ value }: { value: unknown }) {
  const masking = useDocumentMasking()
  const text = useMemo(() => [JSON.stringify(masking.whole(value)) ?? ''], [value, masking])
  return <AnswerText text={text} isJson />
}
