// Catches what fails to draw, so that something else can stand in its place.

import { Component, type ErrorInfo, type ReactNode } from 'react'
import { bridgePlatform } from '../base/page-platform'
import { readableText } from '../base/readable-text'

export interface DrawingFailure {
  readonly error: unknown
  readonly componentStack?: string | null
}

export interface FailureCatcherProps {
  children: ReactNode
  fallback: (failure: DrawingFailure, retry: () => void) => ReactNode
  resetKey?: unknown // what is shown: when it changes, the children are drawn again
}

export class FailureCatcher extends Component<
  FailureCatcherProps,
  { failure: DrawingFailure | undefined }
> {
  override state = { failure: undefined as DrawingFailure | undefined }

  static getDerivedStateFromError(error: unknown) {
    return { failure: { error } }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('[ketrel] uncaught error boundary:', error, componentStack)
    this.setState({ failure: { error, componentStack } })
  }

  override componentDidUpdate({ resetKey }: FailureCatcherProps, before: typeof this.state) {
    const { failure } = this.state
    // Tries again when something else is to be shown. A failure that came with it would only come again.
    if (failure && failure === before.failure && resetKey !== this.props.resetKey) this.retry()
  }

  readonly retry = () => this.setState({ failure: undefined })

  override render() {
    const { failure } = this.state
    return failure ? this.props.fallback(failure, this.retry) : this.props.children
  }
}

export function describeFailure({ error }: DrawingFailure): { message?: string; stack?: string } {
  if (error instanceof Error) return { message: error.message || error.name, stack: error.stack }
  return { message: error === undefined || error === null ? undefined : String(error) }
}

/** The message of a failure, at a length that a person reads. */
export function failureReason(failure: DrawingFailure): string {
  return readableText(describeFailure(failure).message ?? 'unknown')
}

export function copyCrashReport(failure: DrawingFailure): void {
  const { message, stack } = describeFailure(failure)
  const report = [
    'Ketrel crash report',
    `When: ${new Date().toISOString()}`,
    `Platform: ${bridgePlatform() ?? 'unknown'}`,
    '',
    `Error: ${message ?? 'unknown'}`,
    '',
    'Stack:',
    stack ?? '(no stack)',
    '',
    'Component stack:',
    failure.componentStack?.trim() || '(no component stack)',
  ].join('\n')
  navigator.clipboard.writeText(report).catch(() => undefined)
}
