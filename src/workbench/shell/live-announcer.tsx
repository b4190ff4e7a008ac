import { useEffect, useState } from 'react'
import { useSession } from '../store/use-session'
import { announcementsFor } from './announcements'

/** A screen reader speaks what is new in the page, so each announcement gets an element of its own. */
interface Said {
  readonly text: string
  readonly number: number
}

let count = 0

/** Speaks to screen readers; nobody sees it. */
export function LiveAnnouncer() {
  const [status, setStatus] = useState<Said | null>(null)
  const [alert, setAlert] = useState<Said | null>(null)
  useEffect(
    () =>
      useSession.subscribe((session, previous) => {
        // Clears what was said before the presentation began: a screen reader could still read it aloud.
        if (session.settings.presentationMode && !previous.settings.presentationMode) {
          setStatus(null)
          setAlert(null)
        }
        const news = announcementsFor(session, previous)
        if (news.status) setStatus({ text: news.status, number: ++count })
        if (news.alert) setAlert({ text: news.alert, number: ++count })
      }),
    [],
  )
  return (
    <>
      <output aria-live="polite" className="sr-only">
        {status && <span key={status.number}>{status.text}</span>}
      </output>
      <div role="alert" className="sr-only">
        {alert && <span key={alert.number}>{alert.text}</span>}
      </div>
    </>
  )
}
