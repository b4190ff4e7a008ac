// The two objects that the bridge puts into the page, and the handlers that must answer them.

import type { BridgeMessage, BridgeRequest } from './bridge-method'
import type { bridgeMethods } from './bridge-methods'
import type { EventChannel } from './channels'
import type { EventPayloads } from './event-payloads'

type Methods = typeof bridgeMethods

type Called<Method> =
  Method extends BridgeRequest<string, infer Args, unknown, never, infer Answer>
    ? (...args: Args) => Promise<Answer>
    : Method extends BridgeMessage<string, infer Args, unknown>
      ? (...args: Args) => void
      : never

type Families = {
  readonly [Family in keyof Methods]: {
    readonly [Name in keyof Methods[Family]]: Called<Methods[Family][Name]>
  }
}

/** The page's global `ketrel`. A failed call rejects with an `Error` that carries only its message. */
export interface KetrelApi extends Families {
  readonly platform: 'darwin' | 'win32' | 'linux'
}

/** The page's global `ketrelEvents`. */
export interface KetrelEvents {
  /** Returns the function that ends this subscription. Throws for a channel that is not among the events. */
  on<Channel extends EventChannel>(
    channel: Channel,
    handler: (...payload: EventPayloads[Channel]) => void,
  ): () => void
}

type AnyMethod = {
  [Family in keyof Methods]: Methods[Family][keyof Methods[Family]]
}[keyof Methods]
type MethodOn<Channel> = Extract<AnyMethod, { channel: Channel }>
type AnyRequest = Exclude<AnyMethod, { oneWay: true }>

export type RequestChannel = AnyRequest['channel']

/**
 * The arguments that arrive with a request. The types are those of our page; the handler still validates the values.
 */
export type RequestArgs<Channel extends RequestChannel> =
  MethodOn<Channel> extends { pack: (...args: never) => infer Sent extends unknown[] }
    ? Sent
    : never

/** What the handler of a channel must return. */
export type RequestAnswer<Channel extends RequestChannel> =
  MethodOn<Channel> extends { open: (given: infer Given) => unknown } ? Given : never

/** The handlers of all requests that the page can make. A missing one does not compile. */
export type RequestHandlers<Sender> = {
  [Channel in RequestChannel]: (
    sender: Sender,
    ...args: RequestArgs<Channel>
  ) => RequestAnswer<Channel> | Promise<RequestAnswer<Channel>>
}
