/*
 * Lays out a finished memory analysis: totals on top, then bars by type and by prefix, then a
 * table of the largest keys. The selection belongs to the caller: a click in the table reports a
 * sample through `onSelect`, and it comes back as `selected`. From that the row index is found,
 * which marks the row and numbers the facts handed to `useInspectedRow`. Sizes may be null where
 * none was measured, and each place that shows one has its own wording for that.
 */
import { useMemo } from 'react'
import { fmtBytes, fmtTtl } from '../../../shared/redis/memory-analyzer-texts'
import type { RedisAnalyzeResult, RedisAnalyzeSample } from '../../../shared/redis/records'
import { Badge } from '../../ui/badge'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { SectionHeading } from '../../ui/section-heading'
import { StatTile } from '../../ui/stat-tile'
import { typeableKey } from '../key-label'
import { useInspectedRow, type InspectedFacts } from '../use-inspected-row'
import { BarList } from './bar-list'

export interface AnalysisResultProps {
  tabId: string
  result: RedisAnalyzeResult
  /**
   * Has to be one of the objects in `result.samples`, not a copy: its row is found by identity,
   * and a copy would give index -1.
   */
  selected: RedisAnalyzeSample | null
  onSelect: (sample: RedisAnalyzeSample) => void
  onOpen: (sample: RedisAnalyzeSample) => void
}

export function AnalysisResult({ tabId, result, selected, onSelect, onOpen }: AnalysisResultProps) {
  const { samples } = result
  const index = selected ? samples.indexOf(selected) : null
  // The memo keeps the same facts object from render to render until the selection or its row
  // changes. `index` is null only when `selected` is, and then `factsOf` is not reached, hence the
  // `!`.
  useInspectedRow(
    tabId,
    useMemo(() => selected && factsOf(selected, index!), [selected, index]),
  )
  return (
    <>
      <div className="max-h-1/2 shrink-0 overflow-y-auto px-4 pt-4 pb-3">
        <Totals result={result} />
        <div className="mt-3 grid grid-cols-2 gap-x-8 gap-y-3 @max-[560px]/analyzer:grid-cols-1">
          <div>
            <SectionHeading>By type</SectionHeading>
            <BarList
              ariaLabel="Memory by type"
              rows={result.byType.map(({ type, ...total }) => ({ label: type, ...total }))}
            />
          </div>
          <div>
            <SectionHeading>By prefix</SectionHeading>
            <BarList
              ariaLabel="Memory by prefix"
              rows={result.byPrefix.map(({ prefix, ...total }) => ({
                label: prefix === '' ? '(no prefix)' : typeableKey(prefix),
                ...total,
              }))}
            />
          </div>
        </div>
      </div>
      <div className="flex items-baseline gap-2 border-t border-line px-4 py-1.5">
        <h3 className="font-semibold">Largest keys</h3>
        <span className="text-12 text-fg-2 tabular-nums">
          top {samples.length.toLocaleString('en-US')} by size
        </span>
      </div>
      <DataTable
        ariaLabel="Largest keys"
        columns={COLUMNS}
        rows={samples}
        rowKey={({ key }) => key}
        selectedIndex={index}
        onSelect={onSelect}
        onActivate={onOpen}
        empty="No keys matched"
        className="border-t border-line"
      />
    </>
  )
}

/**
 * Takes the first sample for the biggest key, so it relies on the samples coming largest first.
 * Without samples the tile shows a dash and no name; a first sample with no measured size shows
 * the dash with its name below.
 */
function Totals({ result: { scanned, totalBytes, samples } }: { result: RedisAnalyzeResult }) {
  const [biggest] = samples
  const name = biggest && typeableKey(biggest.key)
  return (
    <div className="grid grid-cols-3 gap-2">
      <StatTile label="Keys scanned" value={scanned.toLocaleString('en-US')} />
      <StatTile label="Total bytes" value={fmtBytes(totalBytes)} />
      <StatTile
        label="Biggest key"
        value={typeof biggest?.bytes === 'number' ? fmtBytes(biggest.bytes) : '—'}
        {...(name !== undefined && {
          hint: (
            <span title={name} className="font-mono">
              {name}
            </span>
          ),
        })}
      />
    </div>
  )
}

/**
 * Kept outside the component, so that each render passes the same array.
 */
const COLUMNS: readonly DataTableColumn<RedisAnalyzeSample>[] = [
  {
    key: 'key',
    label: 'key',
    width: 160,
    render: ({ key }) => (
      // The column is as wide as its key needs, while the sizes stay in view.
      <span className="block max-w-[max(144px,100cqw-370px)] truncate">{typeableKey(key)}</span>
    ),
    // The cell cuts a long key short, so the title carries all of it.
    titleOf: ({ key }) => typeableKey(key),
  },
  { key: 'type', label: 'type', width: 90, render: ({ type }) => <Badge>{type}</Badge> },
  {
    key: 'size',
    label: 'size',
    width: 100,
    align: 'right',
    title: 'MEMORY USAGE',
    // An unmeasured size leaves the cell blank, not "0", and the title says why. For a measured
    // one the title gives the exact bytes behind the rounded text.
    render: ({ bytes }) => (bytes === null ? null : fmtBytes(bytes)),
    titleOf: ({ bytes }) =>
      bytes === null ? 'MEMORY USAGE unavailable' : `${bytes.toLocaleString('en-US')} bytes`,
  },
  {
    key: 'ttl',
    label: 'ttl',
    width: 100,
    align: 'right',
    title: 'Time to live (— = no expiry)',
    // Null stands for a key without expiry, as the column's title explains.
    render: ({ ttlMs }) => (ttlMs === null ? <span className="text-fg-3">—</span> : fmtTtl(ttlMs)),
  },
  { key: 'rest', label: '', render: () => '' },
]

/**
 * Turns the zero-based index into the row number that people count, so index 0 is row 1. The size
 * goes in twice, as the raw number and as formatted text; when it is null, the raw fact stays null
 * and the formatted one reads "unavailable".
 */
function factsOf({ key, type, bytes, ttlMs }: RedisAnalyzeSample, index: number): InspectedFacts {
  return {
    rowNumber: index + 1,
    columnIndex: 0,
    facts: [
      ['key', 'redis key', typeableKey(key)],
      ['type', 'redis type', type],
      ['bytes', 'MEMORY USAGE', bytes],
      ['size', 'formatted', bytes === null ? 'unavailable' : fmtBytes(bytes)],
      ['ttl_ms', 'PTTL', ttlMs],
    ],
  }
}
