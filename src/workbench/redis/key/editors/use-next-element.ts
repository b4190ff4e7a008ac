// The form of a popover that adds elements one after the other. The server may take a while for each, and the user
// goes on typing: so each element leaves the fields as it is sent, and waits its turn, also when the popover has closed
// or the user has gone on to another key by then.

import { useEffect, useEffectEvent, useRef, useState, type RefObject } from 'react'
import { errorText } from '../../../../shared/errors/error-text'
import { NOT_SENT, opensAnother } from '../../../store/query/opens-another'
import { useShownError } from '../../../store/presentation/use-shown-error'
import { useSession } from '../../../store/use-session'
import { useUpdateToasts } from '../../../store/use-update-toasts'
import { watchSession } from '../../../store/watch-session'

export interface NextElement {
  readonly form: RefObject<HTMLFormElement | null>
  readonly texts: readonly string[]
  readonly isBusy: boolean
  readonly error: string | null // why elements were not added
  setText(index: number, text: string): void
  add(side?: ListSide): void
  readonly popover: { open: boolean; onOpenChange(open: boolean): void }
  /** The key of the popover's content. One that opens while it still fades out is a new one, and takes the focus. */
  readonly opening: number
}

export type ListSide = 'l' | 'r'

interface Element {
  readonly texts: readonly string[]
  readonly side?: ListSide | undefined
  readonly isSameSession: () => boolean
  readonly opening: number
}

export function useNextElement(
  fieldCount: number,
  onSend: (texts: readonly string[], side?: ListSide) => Promise<unknown>,
): NextElement {
  const [noTexts] = useState<readonly string[]>(() => Array(fieldCount).fill(''))
  const [texts, setTexts] = useState(noTexts)
  const [isOpen, setOpen] = useState(false)
  const [opening, setOpening] = useState(0) // how often it has opened
  const [waiting, setWaiting] = useState<readonly Element[]>([])
  const [refused, setRefused] = useState<ReadonlyMap<string, string>>(new Map()) // and why, by the first text
  const shownError = useShownError()
  const form = useRef<HTMLFormElement>(null)
  const [next] = waiting
  const isBusy = next !== undefined
  const sending = useRef<Element>(undefined)
  const left = useRef<readonly Element[] | null>(null) // what waits while the key is out of sight
  const lines = [...refused].map(([name, why]) => `${name}: ${shownError(why)}`)

  async function send({ texts, side, isSameSession }: Element): Promise<void> {
    if (!isSameSession() || opensAnother(useSession.getState())) throw new Error(NOT_SENT)
    await onSend(texts, side)
  }

  const refuse = useEffectEvent((element: Element, why: string) => {
    const [name = ''] = element.texts
    const isInSight = isOpen && element.opening === opening && !left.current
    if (!isInSight) return tellRefusal(name, shownError(why))
    setRefused((before) => new Map(before).set(name, why))
    setTexts((now) => (now === noTexts ? element.texts : now)) // unless the next one is being typed
  })

  // Sent once the one before it is shown: what this one replaces is known only then.
  const sendNext = useEffectEvent(async (element: Element): Promise<void> => {
    if (sending.current === element) return // the key has come back into sight
    sending.current = element
    await send(element).catch((error) => refuse(element, errorText(error)))
    setWaiting((now) => now.slice(1))
    if (!left.current) return // the next one is sent when it is drawn
    left.current = left.current.slice(1)
    const [later] = left.current
    if (later) await sendNext(later)
  })
  useEffect(() => {
    if (next) void sendNext(next)
  }, [next])
  const noteLeft = useEffectEvent((isLeft: boolean) => (left.current = isLeft ? waiting : null))
  useEffect(() => {
    noteLeft(false)
    return () => void noteLeft(true)
  }, [])

  return {
    form,
    texts,
    isBusy,
    error: lines.length > 0 ? lines.join('\n') : null,
    setText(index, text) {
      setTexts((now) => now.with(index, text))
    },
    add(side) {
      const isSameSession = watchSession(useSession.getState)
      setWaiting((now) => [...now, { texts, side, isSameSession, opening }])
      setTexts(noTexts)
      setRefused((before) => new Map([...before].filter(([name]) => name !== texts[0])))
      form.current?.querySelector('textarea')?.focus()
    },
    popover: {
      open: isOpen,
      onOpenChange(open) {
        setOpen(open)
        if (!open) return
        setOpening(opening + 1)
        setRefused(new Map())
      },
    },
    opening,
  }
}

function tellRefusal(name: string, detail: string | null): void {
  const toast = { tone: 'warn', title: `“${name}” was not added`, actions: [] } as const
  useUpdateToasts.getState().push({ ...toast, ...(detail !== null && { detail }) })
}
