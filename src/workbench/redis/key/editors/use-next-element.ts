// The form of a popover that adds elements one after the other. The server may take a while for each, and the user
// goes on typing: what was typed by then stays, and is sent next if Enter was pressed.

import { useEffect, useRef, useState, type RefObject } from 'react'
import { useSending, type Sending } from '../../use-sending'

export interface NextElement extends Omit<Sending, 'send'> {
  readonly form: RefObject<HTMLFormElement | null>
  readonly texts: readonly string[]
  setText(index: number, text: string): void
  add(work: (texts: readonly string[]) => Promise<unknown>): Promise<void>
}

export function useNextElement(fieldCount: number): NextElement {
  const [texts, setTexts] = useState<readonly string[]>(() => Array(fieldCount).fill(''))
  const { send, ...sending } = useSending()
  const { isBusy } = sending
  const form = useRef<HTMLFormElement>(null)
  const typedSince = useRef(new Set<number>()) // the fields that were changed after the last element was sent
  const isNextEntered = useRef(false)

  useEffect(() => {
    if (isBusy || !isNextEntered.current) return
    isNextEntered.current = false
    form.current?.requestSubmit()
  }, [isBusy])

  return {
    ...sending,
    form,
    texts,
    setText(index, text) {
      typedSince.current.add(index)
      isNextEntered.current = false // the text is not finished after all
      setTexts((now) => now.with(index, text))
    },
    async add(work) {
      if (isBusy) {
        isNextEntered.current = typedSince.current.size === fieldCount
        return
      }
      typedSince.current.clear()
      const first = form.current?.querySelector('textarea')
      first?.focus()
      first?.select() // so that the next element is typed over this one
      if (await send(() => work(texts))) {
        const typed = new Set(typedSince.current)
        setTexts((now) => now.map((text, index) => (typed.has(index) ? text : '')))
      } else isNextEntered.current = false // the user reads the error first
    },
  }
}
