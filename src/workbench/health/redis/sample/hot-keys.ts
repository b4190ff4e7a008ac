// Which keys are asked for most? Only a server that evicts the least used keys counts the uses of each.

import { typeableKey } from '../../../redis/key-label'
import { countText } from '../../result/figures'
import {
  nothingJudged,
  worstStatus,
  type HealthCheckResult,
  type HealthTable,
} from '../../result/health-result'

/**
 * One key with the counter that OBJECT FREQ gave for it.
 */
export interface KeyUse {
  readonly key: string
  readonly counter: number // 0 to 255, logarithmic
}

const MOST = 20
/**
 * Inclusive: a counter of 200 warns and 199 does not. There is no critical level for hot keys.
 */
const HOT_COUNTER = 200

const COLUMNS: HealthTable['columns'] = [
  { key: 'key', label: 'Key', width: 360 },
  { key: 'counter', label: 'LFU counter', align: 'right', width: 110 },
]

/** `sampled` counts all keys of the sample, of which some were not asked about or not answered for. */
export function hotKeysResult(uses: readonly KeyUse[], sampled = uses.length): HealthCheckResult {
  // Sorts a copy, because `readKeyUses` passes in the same array after each batch and goes on
  // adding to it.
  const hottest = uses.toSorted((one, other) => other.counter - one.counter).slice(0, MOST)
  const [first] = hottest
  // Reached when no key could be asked about, or when all of them were gone before their counter
  // was read.
  if (!first) return nothingJudged('No data', 'There was no key whose uses could be read.')
  // Drawn from the rows already cut to 20, so there are never more findings than rows.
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
  // The summary names the first key even if its counter is low and nothing warns. With 300
  // counters from 5,000 sampled keys the note is added; when `sampled` is left out, the two
  // numbers are equal and there is none.
  return {
    status: worstStatus(findings),
    summary: `Hottest: ${typeableKey(first.key)}`,
    findings,
    table: { columns: COLUMNS, rows },
    ...(uses.length < sampled && {
      note: `Counters of ${countText(uses.length)} of the ${countText(sampled)} sampled keys, so a hot one may be missed.`,
    }),
  }
}

/**
 * `readKeyUses` ends with this as soon as a refusal mentions LFU. The status is unknown, not a
 * warning, because nothing was measured.
 */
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
