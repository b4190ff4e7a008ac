// Which keys are so large that they hold the server up? From a sample of them.

import type { RedisAnalyzeSample } from '../../../../shared/redis/records'
import { escapeBytes } from '../../../../shared/redis/escape-bytes'
import { isBinaryKey } from '../../../../shared/redis/wire-key'
import { typeableKey } from '../../../redis/key-label'
import { countText, sizeText } from '../../result/figures'
import { worstStatus, type HealthCheckResult, type HealthFinding } from '../../result/health-result'

const BIG_BYTES = 1024 ** 2
const HUGE_BYTES = 50 * 1024 ** 2
const MOST = 20

export interface SizedKey extends RedisAnalyzeSample {
  readonly bytes: number
}

/** Returns the largest keys, the largest first. Keys without a known size are left out. */
export function largestKeys(samples: readonly RedisAnalyzeSample[], most = MOST): SizedKey[] {
  return samples
    .filter((sample): sample is SizedKey => sample.bytes !== null)
    .sort((one, other) => other.bytes - one.bytes)
    .slice(0, most)
}

export function bigKeysResult(
  samples: readonly RedisAnalyzeSample[],
  scanned: number,
  unsized = 0,
): HealthCheckResult {
  const findings = largestKeys(samples)
    .filter(({ bytes }) => bytes >= BIG_BYTES)
    .map(bigKeyFinding)
  const left = unsized > 0 ? ` ${countText(unsized)} key(s) could not be weighed.` : ''
  return {
    status: worstStatus(findings),
    summary: findings.length > 0 ? `${findings.length} big key(s)` : 'No big keys in the sample',
    findings,
    note: `Sampled ${countText(scanned)} keys by SCAN; sizes come from MEMORY USAGE, so rare giants may be missed.${left}`,
  }
}

function bigKeyFinding({ key, type, bytes }: SizedKey): HealthFinding {
  return {
    id: `bigkey:${key}`,
    status: bytes >= HUGE_BYTES ? 'crit' : 'warn',
    title: `${typeableKey(key)} (${type}) uses ${sizeText(bytes)}`,
    evidence:
      'Big keys block the single-threaded server while being read, deleted, expired or replicated. Split the value or let UNLINK reclaim it in the background.',
    // The command line takes only text, so it cannot name a key of other bytes.
    ...(!isBinaryKey(key) && {
      action: {
        label: 'Delete in the background',
        note: `UNLINK ${quotedKey(key)} frees the memory without blocking. Run it from the Redis CLI after checking nothing reads this key.`,
        destructive: true,
      },
    }),
  }
}

/** Quotes a key for the command line. */
function quotedKey(key: string): string {
  const escaped = key.replace(/[\u0000-\u001f\u007f"\\]/g, (character) =>
    escapeBytes(Uint8Array.of(character.charCodeAt(0))),
  )
  return `"${escaped}"`
}
