import { useSession } from '../../store/use-session'

/** Reads the server's overview and the first page of keys again. */
export function refreshKeys(): void {
  const { refreshRedisOverview, scanRedisKeys } = useSession.getState()
  void refreshRedisOverview()
  void scanRedisKeys()
}
