import { useReconnect } from '../store/use-reconnect'
import { useSession } from '../store/use-session'

/** Gives up the connect that is under way, and any further attempt to bring a connection back. A lost one stays on screen. */
export function stopConnecting(): void {
  useReconnect.getState().cancel()
  void useSession.getState().stopConnect()
}
