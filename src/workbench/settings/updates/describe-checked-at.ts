import { counted } from '../../../shared/plural'

/** When updates were last looked for: within a day how long ago, then the date. */
export function describeCheckedAt(checkedAt: number | null, now: number): string {
  if (checkedAt === null) return 'not checked yet'
  const seconds = Math.max(0, Math.round((now - checkedAt) / 1000))
  if (seconds < 45) return 'just now'
  const minutes = Math.round(seconds / 60)
  if (minutes < 60) return `${counted(minutes, 'minute')} ago`
  const hours = Math.round(minutes / 60)
  if (hours < 24) return `${counted(hours, 'hour')} ago`
  return new Date(checkedAt).toLocaleDateString()
}
