import type { ReactNode } from 'react'
import { useSession } from '../store/use-session'

/** The screen that fills the main area. */
export function MainCanvas(): ReactNode {
  const mode = useSession((session) => session.canvasMode)
  switch (mode) {
    case 'settings':
    case 'connections':
    case 'history':
    case 'monitor':
    case 'database':
      return null
  }
}
