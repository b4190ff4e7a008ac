import { useLayoutEffect, useRef, type ReactNode } from 'react'
import { watchHand } from '../base/hand-rests'

/**
 * The fields of a form that closes once the server has taken what is in them. While that is on its way, they take no
 * keys and no presses, since a correction would be lost without a word.
 */
export function SentFields({ isSent, children }: { isSent: boolean; children: ReactNode }) {
  const returnFocus = useRef(() => {})
  useLayoutEffect(() => {
    if (!isSent) return returnFocus.current() // the server has refused it
    const { activeElement: field, body } = document
    const handRests = watchHand()
    returnFocus.current = () => {
      // The rest of a correction would be only half of it.
      if (handRests() && document.activeElement === body) (field as HTMLElement).focus()
    }
  }, [isSent])
  return (
    <div inert={isSent} className="contents">
      {children}
    </div>
  )
}
