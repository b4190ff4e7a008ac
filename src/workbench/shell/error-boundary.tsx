import { RotateCw } from 'lucide-react'
import { Component, type ErrorInfo, type ReactNode } from 'react'
import { Button } from '../ui/button'
import { CodeBlock } from '../ui/code-block'
import { Notice } from '../ui/notice'
import { bridgePlatform } from '../base/page-platform'

interface Failure {
  readonly error: unknown
  readonly componentStack?: string | null
}

/** Shows the crash screen in place of a workbench that failed to draw. */
export class ErrorBoundary extends Component<
  { children: ReactNode },
  { failure: Failure | undefined }
> {
  override state = { failure: undefined as Failure | undefined }

  static getDerivedStateFromError(error: unknown) {
    return { failure: { error } }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('[ketrel] uncaught error boundary:', error, componentStack)
    this.setState({ failure: { error, componentStack } })
  }

  override render() {
    const { failure } = this.state
    if (!failure) return this.props.children
    return <CrashScreen {...failure} onRetry={() => this.setState({ failure: undefined })} />
  }
}

function CrashScreen({ error, componentStack, onRetry }: Failure & { onRetry: () => void }) {
  const { message, stack } = describe(error)
  return (
    <div className="fixed inset-0 z-200 flex overflow-y-auto bg-background p-8 text-fg">
      <div className="m-auto flex w-full max-w-143 flex-col gap-4">
        <div role="alert">
          <h1 className="text-20 font-semibold">Something broke.</h1>
          <p className="mt-1 text-fg-2">
            Ketrel hit an unhandled error. Nothing is lost — your saved connections and query
            history are on disk.
          </p>
        </div>
        <Notice tone="danger">
          <span className="font-mono">{message ?? 'unknown'}</span>
        </Notice>
        <details>
          <summary className="w-fit rounded-xs text-fg-2 outline-none hover:text-fg focus-visible:shadow-focus">
            Stack trace
          </summary>
          <CodeBlock className="mt-2 max-h-75 overflow-auto">{stack ?? '(no stack)'}</CodeBlock>
        </details>
        <div className="flex justify-end gap-2">
          <Button
            type="button"
            variant="ghost"
            className="mr-auto"
            onClick={() => {
              const report = crashReport({ message, stack, componentStack })
              navigator.clipboard.writeText(report).catch(() => undefined)
            }}
          >
            Copy report
          </Button>
          <Button type="button" onClick={onRetry}>
            Try again
          </Button>
          <Button type="button" variant="primary" onClick={() => location.reload()}>
            <RotateCw /> Reload
          </Button>
        </div>
      </div>
    </div>
  )
}

function describe(error: unknown): { message?: string; stack?: string } {
  if (error instanceof Error) return { message: error.message || error.name, stack: error.stack }
  return { message: error === undefined || error === null ? undefined : String(error) }
}

function crashReport(failure: {
  message?: string
  stack?: string
  componentStack?: string | null
}): string {
  return [
    'Ketrel crash report',
    `When: ${new Date().toISOString()}`,
    `Platform: ${bridgePlatform() ?? 'unknown'}`,
    '',
    `Error: ${failure.message ?? 'unknown'}`,
    '',
    'Stack:',
    failure.stack ?? '(no stack)',
    '',
    'Component stack:',
    failure.componentStack?.trim() || '(no component stack)',
  ].join('\n')
}
