import { useSession } from '../use-session'

/** Whether others may be looking at the screen: hosts, paths and personal data are masked then. */
export function usePresenting(): boolean {
  return useSession((session) => session.settings.presentationMode)
}
