// Runs in a thread of its own: reads one restore script to its end and answers as `scanPsqlScript` does.

import { parentPort, workerData } from 'node:worker_threads'
import { scanPsqlScript } from './scan-psql-script'
import type { ScriptToScan } from './scan-in-thread'

const { source, options } = workerData as ScriptToScan
parentPort!.postMessage(await scanPsqlScript(source, options))
