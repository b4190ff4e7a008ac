// Runs before the page's own scripts and gives them `ketrel` and `ketrelEvents`, their only way to the
// application.

import type { KetrelEvents } from '../shared/bridge/ketrel-api'
import { LOAD_ENTRY, ShellChannel, type BridgeSetup } from '../shared/bridge/page-hooks'
import { ApplicationSocket } from './application-socket'
import { EventListeners } from './event-listeners'
import { filePickers } from './file-pickers'
import { makeKetrelApi } from './make-ketrel-api'
import { sendLinksOutside } from './send-links-outside'
import { watchDroppedFiles } from './watch-dropped-files'

// The argument of the function that the shell wraps around this script.
declare const ketrelSetup: BridgeSetup

if (window === window.top && location.origin === ketrelSetup.pageOrigin) connect(ketrelSetup)

function connect({ socketUrl, token, platform }: BridgeSetup): void {
  const listeners = new EventListeners()
  const socket = new WebSocket(socketUrl + loadName())
  const application = new ApplicationSocket(socket, token, (channel, payload) =>
    listeners.tell(channel, payload),
  )

  publish('ketrel', makeKetrelApi(platform, application))
  publish('ketrelEvents', Object.freeze<KetrelEvents>({ on: listeners.on }))

  Object.assign(window, filePickers(application))
  watchDroppedFiles((dropId) => application.tell(ShellChannel.filesDropped, [dropId]))
  sendLinksOutside((address) => application.tell(ShellChannel.openOutside, [address]))

  // The browser asks the shell, which holds the window open while the application decides.
  addEventListener('beforeunload', (event) => event.preventDefault())
}

/** The application lets in each load of the page once, by its name. */
function loadName(): string {
  const [page] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
  return page?.serverTiming.find(({ name }) => name === LOAD_ENTRY)?.description ?? ''
}

function publish(name: string, value: object): void {
  Object.defineProperty(window, name, { value, enumerable: true })
}
