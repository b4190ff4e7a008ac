// The page's `ketrel`: every method of the table, on whatever carries its messages.

import { bridgeMethods } from '../shared/bridge/bridge-methods'
import type { KetrelApi } from '../shared/bridge/ketrel-api'

export interface BridgeTransport {
  call(channel: string, args: unknown[]): Promise<unknown>
  tell(channel: string, args: unknown[]): void
}

/**
 * What the code here needs of a table entry: `pack` turns the caller's arguments into the
 * message's, and `open` turns the raw answer into the result.
 */
interface AnyMethod {
  readonly channel: string
  readonly oneWay?: boolean
  readonly pack: (...args: unknown[]) => unknown[]
  readonly open: (given: unknown) => unknown
}

export function makeKetrelApi(
  platform: KetrelApi['platform'],
  transport: BridgeTransport,
): KetrelApi {
  const families = mapValues(bridgeMethods, (family) =>
    mapValues(family as Record<string, unknown>, (method) =>
      callable(method as AnyMethod, transport),
    ),
  )
  // Freezing is shallow; the families inside are frozen by `mapValues`.
  return Object.freeze({ platform, ...families }) as unknown as KetrelApi
}

function callable({ channel, oneWay, pack, open }: AnyMethod, transport: BridgeTransport) {
  // Nothing is awaited here, so an error in `pack` is thrown straight at the caller. In the async
  // form below it becomes a rejection.
  if (oneWay) return (...args: unknown[]) => transport.tell(channel, pack(...args))
  return async (...args: unknown[]) => open(await transport.call(channel, pack(...args)))
}

function mapValues<From, To>(record: Record<string, From>, change: (value: From) => To) {
  const entries = Object.entries(record).map(([name, value]) => [name, change(value)])
  return Object.freeze(Object.fromEntries(entries)) as Readonly<Record<string, To>>
}
