import { useEffect, useState } from 'react'
import { useSession } from '../store/use-session'
import { announcementsFor, type Announcements } from './announcements'

/** Speaks to screen readers; nobody sees it. */
export function LiveAnnouncer() {
  const [said, setSaid] = useState<Announcements>({})
  useEffect(
    () =>
      useSession.subscribe((session, previous) => {
        // Clears what was said before the presentation began: a screen reader could still read it aloud.
        const hides = session.settings.presentationMode && !previous.settings.presentationMode
        if (hides) setSaid({})
        const news = announcementsFor(session, previous)
        if (news.status || news.alert) setSaid((before) => ({ ...before, ...news }))
      }),
    [],
  )
  return (
    <>
      <output aria-live="polite" className="sr-only">
        {said.status}
      </output>
      <div role="alert" className="sr-only">
        {said.alert}
      </div>
    </>
  )
}
