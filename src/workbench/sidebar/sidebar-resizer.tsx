import { ipc } from '../base/ipc'
import { useSession } from '../store/use-session'
import { ResizeHandle } from '../ui/resize-handle'

const LIMITS = {
  left: { min: 200, max: 520 },
  right: { min: 240, max: 720 },
}

/** The handle between a side panel and the canvas. It disappears with its panel. */
export function SidebarResizer({ side = 'left' }: { side?: 'left' | 'right' }) {
  const left = side === 'left'
  const collapsed = useSession((session) =>
    left ? session.settings.sidebarCollapsed : session.rightPanelMode === null,
  )
  const width = useSession(({ settings }) =>
    left ? settings.sidebarWidth : settings.rightSidebarWidth,
  )
  const setWidth = useSession((session) =>
    left ? session.setSidebarWidth : session.setRightSidebarWidth,
  )
  if (collapsed) return null
  return (
    <ResizeHandle
      label={left ? 'Resize sidebar' : 'Resize right sidebar'}
      edge={left ? 'right' : 'left'}
      size={width}
      {...LIMITS[side]}
      onResize={setWidth}
      onResizeEnd={() => void saveWidth(left ? 'sidebarWidth' : 'rightSidebarWidth')}
    />
  )
}

async function saveWidth(key: 'sidebarWidth' | 'rightSidebarWidth') {
  try {
    await ipc.settings.set({ [key]: useSession.getState().settings[key] })
  } catch (error) {
    console.error(`[ketrel] persist ${key} failed`, error)
  }
}
