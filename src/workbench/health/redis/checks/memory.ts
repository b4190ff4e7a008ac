// Does the server run out of memory? From its reply to INFO, which also counts the keys that it had to evict.

import { countText, percentText, sizeText } from '../../result/figures'
import { numberOf } from '../../result/cell-values'
import { worstStatus, type HealthCheckResult, type HealthFinding } from '../../result/health-result'

const SMALLEST_JUDGED_BYTES = 100 * 1024 ** 2 // the ratio of a server with little data says nothing

/**
 * Takes the fields as infoFields returns them. The limit and the fragmentation ratio are judged
 * separately, so both may add a finding.
 */
export function memoryResult(info: ReadonlyMap<string, string>): HealthCheckResult {
  // Throws rather than judge a figure that is absent, for instance when the reply held no fields.
  if (!info.has('used_memory')) throw new Error('The server does not say how much memory it uses.')
  const used = numberOf(info.get('used_memory'))
  // Redis reports 0 when no limit is set; the summary then says so.
  const limit = numberOf(info.get('maxmemory'))
  const findings = [...limitFindings(info, used, limit), ...ratioFindings(info, used)]
  return {
    status: worstStatus(findings),
    summary: limit > 0 ? `${sizeText(used)} of ${sizeText(limit)}` : `${sizeText(used)} (no limit)`,
    findings,
  }
}

/**
 * A reply that is not a string gives an empty map. Should a field occur twice, the later value
 * wins.
 */
export function infoFields(reply: unknown): Map<string, string> {
  const lines = typeof reply === 'string' ? reply.split(/\r?\n/) : []
  return new Map(
    lines.flatMap((line) => {
      // Splits at the first colon, so a value may contain more of them. Blank lines and headings
      // such as "# Memory" do not match and are dropped.
      const [, field, value = ''] = /^([^#:][^:]*):(.*)$/.exec(line) ?? []
      return field === undefined ? [] : [[field, value] as const]
    }),
  )
}

function limitFindings(
  info: ReadonlyMap<string, string>,
  used: number,
  limit: number,
): HealthFinding[] {
  // Without a limit the share counts as 0, which avoids a division by zero and ends in no finding.
  // With a limit of 100 bytes, 90 used give a warning and 98 a critical finding.
  const percent = limit > 0 ? (used / limit) * 100 : 0
  if (percent < 90) return []
  const policy = info.get('maxmemory_policy') ?? 'unknown'
  const evicted = numberOf(info.get('evicted_keys'))
  return [
    {
      id: 'mem-limit',
      status: percent >= 98 ? 'crit' : 'warn',
      title: `Memory is ${percentText(percent, 0)} of maxmemory`,
      evidence:
        `${sizeText(used)} of ${sizeText(limit)} (policy ${policy}). ` +
        (evicted > 0 ? `${countText(evicted)} keys evicted so far. ` : '') +
        'With noeviction, writes start failing at the limit.',
    },
  ]
}

function ratioFindings(info: ReadonlyMap<string, string>, used: number): HealthFinding[] {
  const ratio = numberOf(info.get('mem_fragmentation_ratio'))
  // Exactly 100 MiB is still too little to judge; only a larger amount is.
  if (used <= SMALLEST_JUDGED_BYTES) return []
  if (ratio > 1.5) {
    return [
      {
        id: 'mem-frag',
        status: 'warn',
        title: `Fragmentation ratio is ${ratio.toFixed(2)}`,
        evidence:
          'The process holds much more memory than the data needs; active defragmentation or a restart reclaims it.',
      },
    ]
  }
  // Ratios from 1 to 1.5, both included, pass without a finding. A ratio of 0 or less is no usable
  // measurement and must not be reported as swapping.
  if (ratio <= 0 || ratio >= 1) return []
  return [
    {
      id: 'mem-swap',
      status: 'crit',
      title: `Fragmentation ratio is ${ratio.toFixed(2)}, below 1`,
      evidence: 'Redis may be swapping to disk, which is catastrophic for latency.',
    },
  ]
}
