import { useNow } from '../../ui/use-now'

/** Shows how old the list is, and goes on counting while nothing new is read. */
export function LastRead({ at }: { at: Date }) {
  const age = useNow(5_000) - at.getTime() // negative right after a read
  if (age < 1_500) return <>updated now</>
  const seconds = Math.round(age / 1_000)
  return <>updated {seconds < 120 ? `${seconds}s` : `${Math.floor(seconds / 60)} min`} ago</>
}
