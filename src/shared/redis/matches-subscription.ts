// Which pub/sub tabs does a message belong to? Redis matched the channel already, but one message
// reaches the page for all of its tabs.

import { globMatcher } from './glob-matcher'

const matchers = new Map<string, (channel: string) => boolean>()

export function matchesSubscription(
  channel: string,
  isPattern: boolean,
  incomingChannel: string,
): boolean {
  if (!isPattern) return incomingChannel === channel
  let matches = matchers.get(channel)
  if (!matches) {
    matches = globMatcher(channel)
    matchers.set(channel, matches)
  }
  return matches(incomingChannel)
}
