// A failure that nobody foresaw is written down, and the application goes on: it holds the user's open
// transactions and unsaved work, which would end with it.

import { logger } from './logger'

export function logUncaughtFailures(): void {
  // Node also reports rejected promises here that nobody awaits.
  process.on('uncaughtException', (error) => logger.error('[ketrel] uncaught:', error))
}
