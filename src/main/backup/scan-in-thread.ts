// Scans a restore script while the application goes on. A single row of it may have hundreds of megabytes, over
// which each rule takes its time and cannot pause.

import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import type { ScriptSource } from './read-script'
import type { scanPsqlScript } from './scan-psql-script'

export interface ScriptToScan {
  readonly source: ScriptSource
  readonly options: Parameters<typeof scanPsqlScript>[1]
}

/** The same as `scanPsqlScript`, in a new thread for each script. `thread` is the built `scan-thread.js`. */
export function scanInThread(thread: string): typeof scanPsqlScript {
  return async (source, options, stopped) => {
    stopped?.throwIfAborted()
    const workerData: ScriptToScan = { source, options }
    const scan = new Worker(thread, { workerData })
    try {
      const [rewritten] = (await once(scan, 'message', { signal: stopped })) as [number[]]
      return rewritten
    } catch (error) {
      stopped?.throwIfAborted() // with the reason that the user reads
      throw error
    } finally {
      await scan.terminate()
    }
  }
}
