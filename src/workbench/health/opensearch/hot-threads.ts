// What keeps the nodes busy? Read from the hot-threads report, a text that is written for people.

import { percentText } from '../result/figures'
import {
  nothingJudged,
  worstStatus,
  type HealthCheckResult,
  type HealthTable,
} from '../result/health-result'

/**
 * One record per node, built by busiestThreads and read by hotThreadsResult. A node whose lines
 * name no thread keeps percent 0 with empty thread and kind.
 */
export interface BusiestThread {
  readonly node: string
  readonly percent: number
  readonly thread: string
  readonly kind: string // cpu, wait or block
}

/**
 * The limit itself counts as busy: 79.9 passes, 80 gives a warning.
 */
const BUSY_PERCENT = 80

const COLUMNS: HealthTable['columns'] = [
  { key: 'node', label: 'Node', width: 200 },
  { key: 'percent', label: 'Top thread', align: 'right', width: 100 },
  { key: 'thread', label: 'Thread', width: 380 },
]

/** Returns the busiest thread of each node. */
export function busiestThreads(report: string): BusiestThread[] {
  const nodes: BusiestThread[] = []
  for (const line of report.split('\n')) {
    // A header line such as "::: {n}{id}{host}" opens a new node, and only its first pair of
    // braces is captured. Other lines leave node undefined.
    const [, node] = /^:::\s*\{([^}]*)\}/.exec(line) ?? []
    if (node !== undefined) nodes.push({ node, percent: 0, thread: '', kind: '' })
    // Thread lines belong to the latest header above them, so those ahead of the first header have
    // no node and are dropped.
    const current = nodes.at(-1)
    const [, percent, kind = '', thread = ''] =
      /^\s*([\d.]+)%\s*\(.*\)\s*(\w+)\s+usage by thread '(.*)'\s*$/.exec(line) ?? []
    // A line that is no thread line leaves percent undefined, which turns into NaN and fails this
    // comparison. Among equal shares the first one stays.
    if (current && Number(percent) > current.percent) {
      nodes[nodes.length - 1] = { node: current.node, percent: Number(percent), thread, kind }
    }
  }
  return nodes
}

export function hotThreadsResult(nodes: readonly BusiestThread[]): HealthCheckResult {
  // Without this exit an empty report would pass as a healthy one, since no node means no finding.
  if (nodes.length === 0) {
    return nothingJudged('No data', 'The cluster answered without a report on any node.')
  }
  const findings = nodes
    .filter(({ percent }) => percent >= BUSY_PERCENT)
    .map(({ node, percent, thread, kind }) => {
      // The pool name in brackets decides the advice: os[n][search][T#1] counts as search load,
      // while a thread of another pool gets the general hint.
      const advice = /\[(?:search|write|bulk)\]/.test(thread)
        ? 'Heavy search or indexing load; check slow queries and bulk sizes.'
        : 'Check the full hot_threads report for the stack.'
      return {
        id: `hot:${node}`,
        status: 'warn',
        title: `${node} has a thread at ${percentText(percent, 0)} ${kind}`,
        evidence: `${thread}. ${advice}`,
      } as const
    })
  const rows = nodes.map(({ node, percent, thread }) => ({
    node,
    percent: percentText(percent, 0),
    thread,
  }))
  return {
    status: worstStatus(findings),
    summary: `${nodes.length} node(s) sampled`,
    findings,
    table: { columns: COLUMNS, rows },
  }
}
