import { expect, test } from 'vitest'
import { offlineStatus, type OfflineFacts } from './offline-status'

const idle: OfflineFacts = {
  target: null,
  reason: null,
  phase: 'idle',
  attempt: 0,
  nextAt: null,
  lastDiagnosis: null,
  connectionState: 'idle',
  tried: null,
  last: undefined,
}
const run = { ...idle, target: { id: 'a', name: 'Shop' }, reason: 'lost' } as const
const wrongPassword = { cause: 'auth', title: 'Wrong password', detail: '', fixes: [], raw: '' }
const last = { name: 'Shop' }

test.each<[string, Partial<OfflineFacts>, string?]>([
  ['Not connected — open a connection', idle],
  ['Not connected — click to connect to Shop', { ...idle, last }, 'connect-last'],
  [
    'Connection to orders.csv lost — click to reconnect',
    { ...idle, last, lost: { name: 'orders.csv' } },
    'reopen',
  ],
  [
    'Connecting to Blog…',
    { ...idle, last, connectionState: 'connecting', tried: { name: 'Blog' } },
  ],
  [
    'Connecting to orders.json… 34%',
    { ...idle, connectionState: 'connecting', tried: { name: 'orders.json' }, openedPercent: 34 },
  ],
  [
    'Connection to Shop lost — retrying in 5s',
    { ...run, phase: 'waiting', nextAt: 5_900 },
    'retry',
  ],
  ['Connecting to Shop…', { ...run, phase: 'connecting' }],
  ['Reconnecting to Shop… (attempt 2)', { ...run, phase: 'connecting', attempt: 1 }],
  // While the retry waits, the user opens another connection.
  [
    'Connecting to Blog…',
    {
      ...run,
      phase: 'waiting',
      attempt: 1,
      connectionState: 'connecting',
      tried: { name: 'Blog' },
    },
  ],
  ["Couldn't reach Shop — click to reconnect", { ...run, phase: 'failed' }, 'retry'],
  [
    "Couldn't connect to Shop — click to retry",
    { ...run, phase: 'failed', reason: 'launch' },
    'retry',
  ],
  [
    'Shop: Wrong password — click to retry',
    { ...run, phase: 'failed', lastDiagnosis: wrongPassword },
    'retry',
  ],
])('%s', (text, facts, click) => {
  const status = offlineStatus({ ...idle, ...facts }, 1_000)
  expect([status.text, status.click]).toEqual([text, click])
})
