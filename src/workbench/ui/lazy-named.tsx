// Loads the code of a screen when it is first shown. React's `lazy` would be slower: behind a `Suspense` a
// screen is held back for 300 ms, and ours come from the disk in a tenth of that.

import { useEffect, type ComponentType } from 'react'
import { create } from 'zustand'

type Module<Props> =
  | { state: 'absent' }
  | { state: 'loaded'; Screen: ComponentType<Props> }
  | { state: 'failed'; error: unknown }

/**
 * `lazyNamed(() => import('./er-diagram-view'), 'ErDiagramView')`. Its `preload` fetches a screen that will
 * be needed soon.
 */
export function lazyNamed<Name extends string, Props extends object>(
  load: () => Promise<Record<Name, ComponentType<Props>>>,
  name: Name,
  Placeholder?: ComponentType<NoInfer<Props>>,
) {
  const useModule = create<Module<Props>>(() => ({ state: 'absent' }))
  let loading: Promise<unknown> | undefined

  function preload(): void {
    loading ??= load().then(
      // Lets the page draw a frame between running a large module and drawing its screen.
      (exports) => setTimeout(() => useModule.setState({ state: 'loaded', Screen: exports[name] })),
      (error: unknown) => useModule.setState({ state: 'failed', error }),
    )
  }

  function LazyScreen(props: Props) {
    const module = useModule()
    useEffect(() => preload(), [])
    if (module.state === 'failed') throw module.error
    if (module.state === 'loaded') return <module.Screen {...props} />
    return Placeholder ? <Placeholder {...props} /> : null
  }

  return Object.assign(LazyScreen, { preload })
}

const dialogs: (() => void)[] = [] // which are not loaded yet
let isInUse = false

/**
 * A dialog of which the code is loaded ahead, while the window has nothing else to do. Whoever opens it types at once,
 * and keys that come before its first field would be lost.
 */
export function lazyDialog<Name extends string, Props extends object>(
  load: () => Promise<Record<Name, ComponentType<Props>>>,
  name: Name,
) {
  const Dialog = lazyNamed(load, name)
  dialogs.push(Dialog.preload)
  if (isInUse) loadDialogsAhead()
  return Dialog
}

/** Call it once the window is in use. */
export function loadDialogsAhead(): void {
  isInUse = true
  requestIdleCallback(() => {
    dialogs.shift()?.()
    if (dialogs.length > 0) loadDialogsAhead()
  })
}
