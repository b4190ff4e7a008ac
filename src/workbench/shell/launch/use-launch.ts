import { useEffect } from 'react'
import { useWorkbench } from '../../store/use-workbench'
import { launch } from './launch'

let launched = false

/** Launches once for each load of the page, however often the view is mounted. */
export function useLaunch(): void {
  useEffect(() => {
    if (launched) return
    launched = true
    // For profiles and `npm run measure`. A timer that is set in a frame runs after that frame was painted.
    requestAnimationFrame(() => setTimeout(() => performance.mark('frame drawn')))
    launch()
      .catch((error) => console.error('[ketrel] launch failed', error))
      .finally(() => useWorkbench.setState({ hasLaunched: true }))
  }, [])
}
