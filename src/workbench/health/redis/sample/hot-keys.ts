// Which keys are asked for most? Only a server that evicts the least used keys counts the uses of each.

import { typeableKey } from '../../../redis/key-label'
import { countText } from '../../result/figures'
import { worstStatus, type HealthCheckResult, type HealthTable } from '../../result/health-result'

export interface KeyUse {
  readonly key: string
  readonly counter: number // 0 to 255, logarithmic
}

const MOST = 20
const HOT_COUNTER = 200

const COLUMNS: HealthTable['columns'] = [
  { key: 'key', label: 'Key', width: 360 },
  { key: 'counter', label: 'LFU counter', align: 'right', width: 110 },
]

/** `unread` counts the keys whose counter the server did not give. */
export function hotKeysResult(uses: readonly KeyUse[], unread = 0): HealthCheckResult {
  const hottest = uses.toSorted((one, other) => other.counter - one.counter).slice(0, MOST)
  const findings = hottest
    .filter(({ counter }) => counter >= HOT_COUNTER)
    .map(
      ({ key, counter }) =>
        ({
          id: `hotkey:${key}`,
          status: 'warn',
          title: `${typeableKey(key)} is very hot (LFU counter ${counter}/255)`,
          evidence:
            'The counter is logarithmic: values near 255 mean millions of recent hits. Consider client-side caching or sharding the key.',
        }) as const,
    )
  const rows = hottest.map(({ key, counter }) => ({
    key: typeableKey(key),
    counter: String(counter),
  }))
  return {
    status: worstStatus(findings),
    summary: hottest[0] ? `Hottest: ${typeableKey(hottest[0].key)}` : 'No data',
    findings,
    table: { columns: COLUMNS, rows },
    ...(unread > 0 && { note: `The counters of ${countText(unread)} key(s) could not be read.` }),
  }
}

export const LFU_OFF: HealthCheckResult = {
  status: 'unknown',
  summary: 'LFU is off',
  findings: [
    {
      id: 'hot-lfu-off',
      status: 'unknown',
      title: 'Hot keys need an LFU eviction policy',
      evidence:
        'OBJECT FREQ only works when maxmemory-policy is allkeys-lfu or volatile-lfu. Enabling it changes eviction behaviour, so Ketrel does not do it for you.',
      action: {
        label: 'How to enable',
        note: 'CONFIG SET maxmemory-policy allkeys-lfu (and set maxmemory).',
      },
    },
  ],
}
