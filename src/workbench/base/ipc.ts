// The one way from the page's modules to the application process. The bridge object is looked up at each
// read, so that a module may be loaded before it and a missing one is explained where it is used.

import type { KetrelApi, KetrelEvents } from '../../shared/bridge/ketrel-api'

declare global {
  // The bridge script puts both into the page before its own scripts run.
  var ketrel: KetrelApi
  var ketrelEvents: KetrelEvents
}

export const ipc = new Proxy({} as KetrelApi, {
  get(_target, member) {
    const bridge = globalThis.ketrel as KetrelApi | undefined
    if (!bridge) throw new Error(BRIDGE_MISSING)
    return bridge[member as keyof KetrelApi]
  },
})

const BRIDGE_MISSING =
  '[ketrel] The bridge object is missing because the bridge script did not load. ' +
  'Restart the development server; if that does not help, look in its terminal for a build error ' +
  'of the bridge script.'
