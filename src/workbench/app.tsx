import { BrandMark } from './shell/brand-mark'
import { ErrorBoundary } from './shell/error-boundary'
import { Frame } from './shell/frame'
import { RightPanel } from './shell/right-panel'
import { SidebarPanel } from './shell/sidebar-panel'
import { Strip } from './ui/strip'
import { TooltipLayer } from './ui/tooltip-layer'

export function App() {
  return (
    <ErrorBoundary>
      <Frame
        topBar={
          <>
            <span className="flex w-12 justify-center">
              <BrandMark />
            </span>
            <div className="h-8.5 flex-1 rounded-pill bg-chrome inset-ring inset-ring-line-soft" />
          </>
        }
        rail={<></>}
        sidebar={
          <SidebarPanel width={264} collapsed={false}>
            {null}
          </SidebarPanel>
        }
        canvas={
          <>
            <Strip />
            <div className="flex-1" />
            <Strip footer />
          </>
        }
        rightRail={
          <RightPanel width={300}>
            <Strip />
          </RightPanel>
        }
      />
      <TooltipLayer />
    </ErrorBoundary>
  )
}
