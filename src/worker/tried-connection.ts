// The form tries a connection before it gives up the one in use. What was opened for that is kept for a moment, so that
// the connect which follows doesn't log in a second time: on a distant server that takes seconds.

import { isDeepStrictEqual } from 'node:util'
import type { ConnectionConfig } from '../shared/connections/connection-config'
import type { EngineDriver } from './driver'

const KEPT_FOR_MS = 10_000

let kept:
  | {
      readonly config: ConnectionConfig
      readonly driver: EngineDriver
      readonly timer: NodeJS.Timeout
    }
  | undefined

export function keepTried(config: ConnectionConfig, driver: EngineDriver): void {
  const before = takeKept()
  void before?.driver.disconnect()
  const timer = setTimeout(() => void takeKept()?.driver.disconnect(), KEPT_FOR_MS)
  kept = { config, driver, timer }
}

/** The driver that holds the tried connection, if it is the very one that is asked for. Closes any other. */
export function takeTried(config: ConnectionConfig): EngineDriver | undefined {
  const tried = takeKept()
  if (tried && isDeepStrictEqual(login(tried.config), login(config))) return tried.driver
  void tried?.driver.disconnect()
  return undefined
}

function takeKept(): typeof kept {
  const taken = kept
  clearTimeout(taken?.timer)
  kept = undefined
  return taken
}

/** All that decides where a connection leads and how it is set up. The rest is for the user's eyes. */
function login(config: ConnectionConfig) {
  const { name: _name, id: _id, group: _group, ...rest } = config
  return JSON.parse(JSON.stringify(rest)) as object // without fields that are undefined
}
