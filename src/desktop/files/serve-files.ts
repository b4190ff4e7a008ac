// The inner side of a file process: runs one function after the other, as `inFileProcess` asks for them.

import { beginWork, sharedClock, SilentError, type Working } from './still-working'

export interface Call {
  readonly module: string
  readonly name: string
  readonly args: readonly unknown[]
  readonly until: number // when the caller stops waiting for a first sign, by `sharedClock`
}
export type Answer =
  | Working
  | { readonly kind: 'done'; readonly value: unknown; readonly unanswered: readonly string[] }
  | { readonly kind: 'failed'; readonly message: string; readonly code: string | undefined }

type Module = Readonly<Record<string, unknown>>

let unanswered: readonly string[] = []

/** Says which paths still hold threads of this process, which is then not asked again. */
export function leaveUnanswered(paths: readonly string[]): void {
  unanswered = paths
}

export function serveFiles(modules: Readonly<Record<string, Module>>): void {
  const send = (answer: Answer) => void process.send?.(answer, () => {})
  process.on('disconnect', () => process.exit())
  process.on('message', async ({ module, name, args, until }: Call) => {
    try {
      // As after a sleep. The user has been told that nothing was done.
      if (sharedClock() > until) throw new SilentError()
      beginWork(send)
      const run = modules[module]?.[name] as (...args: readonly unknown[]) => unknown
      const value = await run(...args)
      send({ kind: 'done', value, unanswered })
    } catch (error) {
      const { message, code } = error as NodeJS.ErrnoException
      send({ kind: 'failed', message, code })
    }
  })
}
