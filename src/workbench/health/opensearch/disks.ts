// Is there room on the disks? Past each watermark, the cluster itself does less with a node.

import { isRecord } from '../../../shared/is-record'
import { numberOf, textOf } from '../result/cell-values'
import { percentText, sizeText } from '../result/figures'
import {
  nothingJudged,
  worstStatus,
  type HealthCheckResult,
  type HealthFinding,
  type HealthTable,
} from '../result/health-result'
import { listOf } from './allocation'

export interface NodeDisk {
  readonly node: string
  readonly usedPercent: number
  readonly usedBytes: number
  readonly totalBytes: number
  readonly shards: number
}

/** As the settings have them: a share that may be used, such as "85%", or room that must stay, such as "50gb". */
export interface Watermarks {
  readonly low: string
  readonly high: string
  readonly flood: string
}

const DEFAULTS: Watermarks = { low: '85%', high: '90%', flood: '95%' }

const COLUMNS: HealthTable['columns'] = [
  { key: 'node', label: 'Node', width: 200 },
  { key: 'used', label: 'Disk used', align: 'right', width: 110 },
  { key: 'size', label: 'Used / total', align: 'right', width: 160 },
  { key: 'shards', label: 'Shards', align: 'right', width: 80 },
]

/** Reads the rows of GET /_cat/allocation. */
export function nodeDisks(body: unknown): NodeDisk[] {
  return listOf(body)
    .filter((row) => row.node !== 'UNASSIGNED' && (row['disk.total'] ?? null) !== null)
    .map((row) => ({
      node: textOf(row.node),
      usedPercent: numberOf(row['disk.percent']),
      usedBytes: numberOf(row['disk.used']),
      totalBytes: numberOf(row['disk.total']),
      shards: numberOf(row.shards),
    }))
}

/** Reads GET /_cluster/settings with flat names. Transient settings override persistent ones. */
export function watermarks(body: unknown): Watermarks {
  const levels = isRecord(body)
    ? [body.transient, body.persistent, body.defaults].filter(isRecord)
    : []
  const read = (name: string, usual: string) => {
    const setting = `cluster.routing.allocation.disk.watermark.${name}`
    return textOf(levels.find((level) => setting in level)?.[setting], usual)
  }
  return {
    low: read('low', DEFAULTS.low),
    high: read('high', DEFAULTS.high),
    flood: read('flood_stage', DEFAULTS.flood),
  }
}

/** How full a disk may be, in percent; undefined for a text that cannot be read. */
export function watermarkPercent(watermark: string, totalBytes: number): number | undefined {
  const text = watermark.trim().toLowerCase()
  if (/^(0?\.\d+|1\.0*)$/.test(text)) return Number(text) * 100 // older clusters took a ratio as well
  const [, share] = /^(\d+(?:\.\d+)?)%$/.exec(text) ?? []
  if (share !== undefined) return Number(share)
  const [, size, unit = ''] = /^(\d+(?:\.\d+)?)([kmgtp]?b)$/.exec(text) ?? []
  if (size === undefined || totalBytes <= 0) return undefined
  const freeBytes = Number(size) * 1024 ** ['b', 'kb', 'mb', 'gb', 'tb', 'pb'].indexOf(unit)
  return Math.max(0, 100 - (freeBytes / totalBytes) * 100)
}

export function disksResult(disks: readonly NodeDisk[], marks: Watermarks): HealthCheckResult {
  if (disks.length === 0) {
    return nothingJudged('No disk data', 'The cluster named no node with a disk.')
  }
  const findings = disks.flatMap((disk) => diskFinding(disk, marks))
  const fullest = Math.max(...disks.map(({ usedPercent }) => usedPercent))
  const rows = disks.map(({ node, usedPercent, usedBytes, totalBytes, shards }) => ({
    node,
    used: percentText(usedPercent, 0),
    size: `${sizeText(usedBytes)} / ${sizeText(totalBytes)}`,
    shards: String(shards),
  }))
  return {
    status: worstStatus(findings),
    summary: `${disks.length} node(s), max ${percentText(fullest, 0)} used`,
    findings,
    note: `Watermarks: low ${marks.low}, high ${marks.high}, flood stage ${marks.flood}.`,
    table: { columns: COLUMNS, rows },
  }
}

function diskFinding(
  { node, usedPercent, usedBytes, totalBytes }: NodeDisk,
  { low, high, flood }: Watermarks,
): HealthFinding | [] {
  const isPast = (mark: string, usual: string) =>
    usedPercent >= (watermarkPercent(mark, totalBytes) ?? Number.parseFloat(usual))
  const id = `disk:${node}`
  const used = `(${percentText(usedPercent, 0)} used)`
  if (isPast(flood, DEFAULTS.flood)) {
    return {
      id,
      status: 'crit',
      title: `${node} is past the flood-stage watermark ${used}`,
      evidence: `Indices with a shard on this node are set read-only (index.blocks.read_only_allow_delete). ${sizeText(usedBytes)} of ${sizeText(totalBytes)} used.`,
      action: {
        label: 'Free space',
        note: 'Delete old indices or add disk, then clear the block: PUT _all/_settings {"index.blocks.read_only_allow_delete": null}',
      },
    }
  }
  if (isPast(high, DEFAULTS.high)) {
    return {
      id,
      status: 'crit',
      title: `${node} is past the high watermark ${used}`,
      evidence: 'OpenSearch is moving shards off this node and will not allocate new ones here.',
    }
  }
  if (!isPast(low, DEFAULTS.low)) return []
  return {
    id,
    status: 'warn',
    title: `${node} is past the low watermark ${used}`,
    evidence: 'No new shards are allocated to this node.',
  }
}
