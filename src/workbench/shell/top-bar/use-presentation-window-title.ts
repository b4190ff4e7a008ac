import { useEffect } from 'react'
import { opensFile } from '../../../shared/engines/engine-facts'
import { useSession } from '../../store/use-session'
import { hostLabel } from '../../store/presentation/host-label'
import { usePresenting } from '../../store/presentation/use-presenting'
import { useReveal } from '../../store/presentation/use-reveal'

/**
 * Names the open connection in the window's title, unless an audience could read it there. Switching the
 * mode also masks again what was revealed.
 */
export function usePresentationWindowTitle(): void {
  const title = useSession(({ settings, connectionState, activeConfig }) => {
    if (settings.presentationMode || connectionState !== 'connected' || !activeConfig)
      return 'Ketrel'
    const { name, engine, host, port } = activeConfig
    const hasServer = host !== '' && !opensFile(engine)
    return hasServer ? `${name} (${hostLabel(false, host, port)}) - Ketrel` : `${name} - Ketrel`
  })
  useEffect(() => {
    document.title = title
  }, [title])

  const isPresenting = usePresenting()
  useEffect(() => useReveal.getState().clear(), [isPresenting])
}
