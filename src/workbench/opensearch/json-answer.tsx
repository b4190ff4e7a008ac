/*
 * Masks a value, turns it into JSON and shows it as a server answer.
 */
import { useMemo } from 'react'
import { ServerAnswer } from './server-answer'
import { useDocumentMasking } from './documents/document-masking'

export function JsonAnswer({ value }: { value: unknown }) {
  const masking = useDocumentMasking()
  // JSON.stringify gives undefined for undefined, which becomes an empty text here.
  const text = useMemo(() => [JSON.stringify(masking.whole(value)) ?? ''], [value, masking])
  return <ServerAnswer text={text} isJson />
}
