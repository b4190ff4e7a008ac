import { createContext } from 'react'

/** The tab that the surrounding split pane shows; null outside a pane, where the active tab counts. */
export const PaneTabContext = createContext<string | null>(null)
