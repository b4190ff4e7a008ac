import { ipc } from '../base/ipc'
import { useSession } from '../store/use-session'
import { ResizeHandle } from '../ui/resize-handle'

const MIN_PX = 120
const MAX_PX = 1_200

/** The drag bar between an editor, which stands before it, and its results. */
export function EditorResizer() {
  const height = useSession((session) => session.settings.editorHeightPx)
  return (
    <ResizeHandle
      label="Resize editor"
      edge="bottom"
      size={height}
      min={MIN_PX}
      max={MAX_PX}
      onResize={showHeight}
      onResizeEnd={() => void saveHeight()}
    />
  )
}

function showHeight(size: number): void {
  const editorHeightPx = Math.round(Math.min(MAX_PX, Math.max(MIN_PX, size)))
  useSession.setState(({ settings }) => ({ settings: { ...settings, editorHeightPx } }))
}

async function saveHeight(): Promise<void> {
  const { editorHeightPx } = useSession.getState().settings
  try {
    await ipc.settings.set({ editorHeightPx })
  } catch (error) {
    console.error('[ketrel] persist editorHeightPx failed', error)
  }
}
