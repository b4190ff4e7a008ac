// The page without Playwright, for timing what crosses the bridge: while Playwright is attached, the browser
// copies every message of the socket to it as text, which takes longer than the message itself.
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { vi } from 'vitest'
import WebSocket from 'ws'
import type { RunningApplication } from './application'

export type BarePage = Awaited<ReturnType<typeof barePage>>

interface Evaluated {
  readonly result: { readonly value?: unknown; readonly description?: string }
  readonly exceptionDetails?: object
}

/** `app.page` is of no use afterwards. */
export async function barePage(app: RunningApplication) {
  // Read before the connection closes, because this URL later picks the page out of the browser's
  // list of targets.
  const address = app.page.url()
  await app.page.context().browser()?.close() // only the connection
  const portFile = join(app.dataFolder, 'window', 'DevToolsActivePort')
  const [port] = readFileSync(portFile, 'utf8').split('\n')
  const listed = await fetch(`http://127.0.0.1:${port}/json`)
  const targets = (await listed.json()) as { url: string; webSocketDebuggerUrl: string }[]
  const socket = new WebSocket(targets.find(({ url }) => url === address)!.webSocketDebuggerUrl)
  await once(socket, 'open')

  // Resolvers by request id. Answered entries stay in the map, since its size yields the next id:
  // the first call stores its resolver under 1 and then sends id 1, the second uses 2.
  const waiting = new Map<number, (result: unknown) => void>()
  socket.on('message', (text: Buffer) => {
    // Events of the protocol carry no id, so they find no resolver and are dropped.
    const { id, result } = JSON.parse(text.toString()) as { id: number; result: unknown }
    waiting.get(id)?.(result)
  })
  const send = (method: string, params = {}) =>
    new Promise((resolve) => {
      waiting.set(waiting.size + 1, resolve)
      socket.send(JSON.stringify({ id: waiting.size, method, params }))
    })

  async function evaluate<Given, Value>(
    script: (given: Given) => Value | Promise<Value>,
    given?: Given,
  ): Promise<Value> {
    // The function travels as source text, so it cannot use variables from around it; what it
    // needs must come through `given`, as JSON. With 2 the page runs `(before => …)(2)`.
    const expression = `(${script.toString()})(${JSON.stringify(given)})`
    const options = { expression, awaitPromise: true, returnByValue: true }
    const { result, exceptionDetails } = (await send('Runtime.evaluate', options)) as Evaluated
    if (exceptionDetails) throw new Error(result.description)
    return result.value as Value
  }

  async function reload(): Promise<void> {
    const loadedAt = await evaluate(() => performance.timeOrigin)
    await send('Page.reload')
    // The old document may still answer after the reload was requested. Only a later time origin
    // proves a new one, and a button that it has drawn something.
    const isAnew = (before: number) =>
      performance.timeOrigin > before && document.querySelector('button') !== null
    // An evaluation can fail while the documents change places, which counts as not yet.
    await vi.waitUntil(() => evaluate(isAnew, loadedAt).catch(() => false), { timeout: 20_000 })
  }

  return { send, evaluate, reload }
}
