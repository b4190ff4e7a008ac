// What the server remarked while a statement ran, as one sees it wherever notices are listed.

import { Bell } from 'lucide-react'
import { memo } from 'react'
import type { PgNotice } from '../../shared/results/query-result'
import { readableText } from '../base/readable-text'
import { useShownError } from '../store/presentation/use-shown-error'
import { useGrowingRows } from '../structure/editor/use-growing-rows'

/** Draws the first notices, and more as the user scrolls. */
export function NoticeList({ notices = [] }: { notices?: readonly PgNotice[] | undefined }) {
  const { drawn, spacePx, spaceRef } = useGrowingRows(notices, { atOnce: 300 })
  return (
    <>
      {drawn.map((notice, place) => (
        <NoticeLine key={place} notice={notice} />
      ))}
      {spacePx > 0 && <div ref={spaceRef} style={{ height: spacePx }} />}
    </>
  )
}

export const NoticeLine = memo(function NoticeLine({ notice }: { notice: PgNotice }) {
  const { severity = 'NOTICE', code, message, detail, hint } = notice
  const shown = useShownError() // MariaDB quotes the values that it warns of
  const textOf = (text: string) => readableText(shown(text))
  return (
    <span className="flex gap-2 pt-1 font-mono text-12/4.5 text-warning-text">
      <Bell className="mt-0.5" />
      <span className="min-w-0 wrap-anywhere whitespace-pre-wrap">
        <strong className="font-semibold">{severity.toUpperCase()}</strong>
        {code && ` ${code}`}: {textOf(message)}
        {detail && ` — ${textOf(detail)}`}
        {hint && ` (hint: ${textOf(hint)})`}
      </span>
    </span>
  )
})
