// How one method of the bridge is written down: its channel, what it sends, what becomes of the answer.

export interface BridgeRequest<
  Channel extends string,
  Args extends unknown[],
  Sent,
  Given,
  Answer,
> {
  readonly channel: Channel
  readonly oneWay?: false
  /** The arguments of the method, as the values of one message. */
  readonly pack: (...args: Args) => Sent
  /** Turns the application's answer into what the caller of the method receives. */
  readonly open: (given: Given) => Answer | Promise<Answer>
}

export interface BridgeMessage<Channel extends string, Args extends unknown[], Sent> {
  readonly channel: Channel
  readonly oneWay: true
  readonly pack: (...args: Args) => Sent
}

/** Passes the answer on unchanged and gives it a type: `answer<SchemaInfo>`. */
export function answer<Answer>(given: Answer): Answer {
  return given
}

const nothing = () => []

export function request<Channel extends string, Given, Answer>(
  channel: Channel,
  open: (given: Given) => Answer | Promise<Answer>,
): BridgeRequest<Channel, [], [], Given, Answer>
export function request<
  Channel extends string,
  Given,
  Answer,
  Args extends unknown[],
  Sent extends unknown[] | [],
>(
  channel: Channel,
  open: (given: Given) => Answer | Promise<Answer>,
  pack: (...args: Args) => Sent,
): BridgeRequest<Channel, Args, Sent, Given, Answer>
export function request(
  channel: string,
  open: (given: unknown) => unknown,
  pack: (...args: unknown[]) => unknown[] = nothing,
) {
  return { channel, open, pack }
}

export function message<
  Channel extends string,
  Args extends unknown[],
  Sent extends unknown[] | [],
>(channel: Channel, pack: (...args: Args) => Sent): BridgeMessage<Channel, Args, Sent> {
  return { channel, oneWay: true, pack }
}
