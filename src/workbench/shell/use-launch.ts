import { useEffect } from 'react'
import { launch } from './launch'

let launched = false

/** Once for each load of the page, however often the view is mounted. */
export function useLaunch(): void {
  useEffect(() => {
    if (launched) return
    launched = true
    launch().catch((error) => console.error('[ketrel] launch failed', error))
  }, [])
}
