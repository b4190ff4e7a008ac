// Which pub/sub tabs does a message belong to? Redis matched the channel already, but one message
// reaches the page for all of its tabs.

import { globToRegExp } from './glob-to-reg-exp'

const compiled = new Map<string, RegExp>()

export function matchesSubscription(
  channel: string,
  isPattern: boolean,
  incomingChannel: string,
): boolean {
  if (!isPattern) return incomingChannel === channel
  let matcher = compiled.get(channel)
  if (!matcher) {
    matcher = globToRegExp(channel)
    compiled.set(channel, matcher)
  }
  return matcher.test(incomingChannel)
}
