import type { ReactNode } from 'react'
import { StripBoundary } from '../ui/panel-boundary'

export interface FrameProps {
  topBar: ReactNode
  rail?: ReactNode
  sidebar?: ReactNode // a `SidebarPanel` and the handle that resizes it
  canvas: ReactNode
  rightRail?: ReactNode
  dialogs?: ReactNode // every dialog that any screen may open: each is mounted here once, and opens from the store
}

/**
 * Lays out the window: its parts, their sizes and the lines between them. The parts around the canvas are
 * isolated, so that the browser does not paint them again at each key.
 */
export function Frame({ topBar, rail, sidebar, canvas, rightRail, dialogs }: FrameProps) {
  return (
    <>
      <div className="flex h-full flex-col bg-frame">
        <header className="isolate flex h-13 shrink-0 items-center gap-2 px-2">
          <StripBoundary name="The top bar">{topBar}</StripBoundary>
        </header>
        <div className="flex min-h-0 flex-1">
          {rail && (
            <nav
              aria-label="Workspaces"
              className="isolate flex w-16 shrink-0 flex-col gap-1 px-1 pt-1 pb-2"
            >
              <StripBoundary name="The rail">{rail}</StripBoundary>
            </nav>
          )}
          {sidebar}
          <main className="flex min-w-0 flex-1 flex-col border-t border-line bg-background">
            {canvas}
          </main>
          {rightRail}
        </div>
      </div>
      {dialogs}
    </>
  )
}
