/*
 * Starts the page: two set-up calls run before React first renders the app, and an error is thrown
 * if no element has the id root.
 */
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { App } from './app'
import { markPlatform } from './base/page-platform'
import { reportUnsavedState } from './shell/report-unsaved-state'
import { useSession } from './store/use-session'
import './styles.css'

markPlatform()
reportUnsavedState(useSession)

const root = document.getElementById('root')
if (!root) throw new Error('root element not found')

createRoot(root).render(
  <StrictMode>
    <App />
  </StrictMode>,
)
