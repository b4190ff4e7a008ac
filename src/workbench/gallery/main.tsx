// Every control in every state, for whoever builds or changes one. The development server shows it
// under /gallery.html; the build leaves it out. `?dark`, `?theme=nord` and `?sheet=2` choose the view.

import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { TooltipLayer } from '../ui/tooltip-layer'
import { ControlsSheet } from './controls-sheet'
import { drawForcedStates } from './forced-states'
import { GalleryFrame } from './gallery-frame'
import { OverlaysSheet } from './overlays-sheet'
import '../styles.css'

drawForcedStates()

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <GalleryFrame sheets={[<ControlsSheet key={1} />, <OverlaysSheet key={2} />]} />
    <TooltipLayer />
  </StrictMode>,
)
