// The database worker: a process that holds every database connection, so that a slow or broken one can
// never freeze the application. It speaks with its parent only.

import type { WorkerResponse } from '../shared/protocol/worker-response'
import { startMessageLoop } from './message-loop'

const send = (response: WorkerResponse) => {
  process.send?.(response)
}

const handleMessage = startMessageLoop(send)
process.on('message', (message) => void handleMessage(message))
process.on('disconnect', () => process.exit(0)) // nobody is left to work for

// An orderly end would wait for the threads of DuckDB and SQLite, which may be in an endless query.
process.on('exit', () => process.kill(process.pid, 'SIGKILL'))

for (const failure of ['uncaughtException', 'unhandledRejection']) {
  process.on(failure, (error: unknown) => {
    console.error('[ketrel-worker] uncaught:', error)
    process.exit(1)
  })
}

send({ kind: 'ready', id: 'boot' })
console.log('ketrel db worker ready')
