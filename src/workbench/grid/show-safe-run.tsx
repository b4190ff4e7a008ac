import { useSession } from '../store/use-session'
import { Button } from '../ui/button'

/** Leads to the Safe Run that holds this tab back. */
export function ShowSafeRun({ size }: { size: 'xs' | 'sm' }) {
  const tabId = useSession(({ safeRun }) => safeRun?.tabId)
  if (tabId === undefined) return null
  return (
    <Button type="button" size={size} onClick={() => useSession.getState().setActiveTab(tabId)}>
      Show the Safe Run
    </Button>
  )
}
