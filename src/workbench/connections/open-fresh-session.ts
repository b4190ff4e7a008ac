import { useSession } from '../store/use-session'

/** To the open connection. One made of data files is not saved, so it has no id to be found by. */
export async function openFreshSession(): Promise<void> {
  const { activeConfig, savedConnections, connect, connectSaved } = useSession.getState()
  if (!activeConfig) return
  const isSaved = savedConnections.some(({ id }) => id === activeConfig.id)
  await (isSaved ? connectSaved(activeConfig.id) : connect(activeConfig))
}
