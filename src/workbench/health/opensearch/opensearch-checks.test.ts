/*
 * Exercises the OpenSearch checks at two levels. The pure judging functions get small hand-made
 * inputs placed right at their limits, and the last test drives the whole openSearchChecks
 * generator against a scripted bridge that answers by path. The small helpers disk, thread and
 * cluster turn one varying number or object into a finished result, so that the table of cases can
 * compare the status and a piece of the text. The bridge is undone after each test, so no scripted
 * answer leaks into the next one.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { scriptBridge } from '../../../../tests/support/scripted-bridge'
import { explainAllocation } from './allocation'
import { clusterResult } from './cluster-health'
import { disksResult, watermarkPercent, watermarks } from './disks'
import { busiestThreads, hotThreadsResult } from './hot-threads'
import { openSearchChecks, type OpenSearchChecks } from './opensearch-checks'

afterEach(() => vi.unstubAllGlobals())

const GIB = 1024 ** 3

/**
 * Builds a single node of 1024 GiB, and places the given marks under the defaults of the cluster
 * settings. Without marks the limits are 85, 90 and 95 percent, as the first cases show.
 */
function disk(usedPercent: number, marks: Record<string, string> = {}) {
  const names = Object.entries(marks).map(([name, value]) => [
    `cluster.routing.allocation.disk.watermark.${name}`,
    value,
  ])
  const node = { node: 'n', usedPercent, usedBytes: 0, totalBytes: 1024 * GIB, shards: 1 }
  return disksResult([node], watermarks({ transient: {}, defaults: Object.fromEntries(names) }))
}

/**
 * The report holds two traps besides the thread under test: a 99% line before any node header,
 * which must be ignored, and a weaker 3.0% line, which the later and higher one must replace.
 */
const thread = (percent: number) =>
  hotThreadsResult(
    busiestThreads(`  99% (1ms out of 2ms) cpu usage by thread 'of no node'
::: {n}{id}{host}
   3.0% (1ms out of 2ms) cpu usage by thread 'idle'
   ${percent}% (1ms out of 2ms) cpu usage by thread 'os[n][search][T#1]'`),
  )
const cluster = (health: object) => clusterResult(health, [], [])

// The pairs sit on both sides of a limit: 84 and 85 for disks, 79.9 and 80 for threads, 50 and 51
// for pending tasks. In the case with mixed marks, 50gb free of 1024 GiB is reached at about 95.1%
// used and high is set to 96%, so a disk at 95% has passed only the low mark.
test.each([
  [disk(84), 'ok', '1 node(s), max 84% used'],
  [disk(85), 'warn', 'low watermark'],
  [disk(90), 'crit', 'high watermark'],
  [disk(95), 'crit', 'flood-stage watermark'],
  [disk(95, { flood_stage: '50gb', high: '96%' }), 'warn', 'flood stage 50gb'],
  [disksResult([], watermarks(null)), 'unknown', 'No disk data'],
  [thread(79.9), 'ok', '1 node(s) sampled'],
  [thread(80), 'warn', 'Heavy search or indexing load'],
  [hotThreadsResult(busiestThreads('')), 'unknown', 'No data'],
  [cluster({ status: 'green', number_of_pending_tasks: 50 }), 'ok', 'green: 0 node(s)'],
  [cluster({ status: 'green', number_of_pending_tasks: 51 }), 'warn', '51 pending'],
  [cluster({ status: 'yellow', indices: { a: { status: 'green' } } }), 'warn', 'is yellow'],
  [cluster({ indices: {} }), 'unknown', 'Cluster is unknown'],
  [cluster({ status: 'red', indices: { a: { status: 'red' } } }), 'crit', 'a is red: a primary'],
])('%#: %s', (result, status, words) => {
  expect(result.status).toBe(status)
  expect(JSON.stringify(result)).toContain(words)
})

test('how full a disk may be, from every form of the setting', () => {
  // A size means space that must stay free: 50gb of 1000 GiB leaves 95% to use, and 2tb is more
  // than the whole disk, so the result stops at 0. A bare 0.9 is a ratio and gives 90, while the
  // space in "50 gb" makes the text unreadable.
  const texts = ['87.5%', '50gb', '2tb', '0.9', '50 gb']
  expect(texts.map((text) => watermarkPercent(text, 1000 * GIB))).toEqual([
    87.5,
    95,
    0,
    90,
    undefined,
  ])
})

test.each([
  [['disk_threshold', 'max_retry'], 'POST _cluster/reroute'],
  [['enable', 'disk_threshold'], 'Set cluster.routing.allocation.enable'],
  [['same_shard', 'same_shard'], 'Add a data node'],
  [['of_a_plugin'], 'none'],
])('the fix for a shard that %j keep away', (deciders, fix) => {
  const no = deciders.map((decider) => ({ decider, decision: 'NO', explanation: 'as it says' }))
  const explanation = explainAllocation({
    index: 'a',
    unassigned_info: { reason: 'NODE_LEFT' },
    node_allocation_decisions: [{ node_name: 'n', deciders: no }],
  })
  expect(explanation?.fix ?? 'none').toContain(fix)
  // A decider that refuses twice yields one cause, hence the comparison with the size of a set.
  expect(explanation?.causes).toHaveLength(new Set(deciders).size)
  expect(explanation?.reason).toContain('left the cluster')
})

test('missing data is explained before missing copies, each shard once', async () => {
  // Each text is split into its two characters, so 'r0' is a replica of shard 0 and 'p2' the
  // primary of shard 2. The double r0 stands for two missing copies of the same shard.
  const shards = ['r0', 'r0', 'r1', 'p2', 'r3', 'r4', 'p5', 'r6'].map(([prirep, shard]) => ({
    index: 'a',
    shard,
    prirep,
    state: 'UNASSIGNED',
  }))
  const { calls } = scriptBridge({
    'os.request': ({ path }: { path: string }) =>
      path.startsWith('/_cat/shards')
        ? { status: 200, body: shards }
        : path.startsWith('/_cluster/settings')
          ? { status: 403, body: '' }
          : { status: 200, body: { status: 'red', index: 'a' } },
  })
  const results: Partial<OpenSearchChecks> = {}
  // Each step yields only its own keys, so merging them builds up the full result.
  for await (const arrived of openSearchChecks()) Object.assign(results, arrived)
  const explained = calls
    .map(({ args: [request] }) => request as { body?: string })
    .flatMap(({ body }) => (body ? (JSON.parse(body) as { shard: number }).shard : []))
  // Primaries 2 and 5 move to the front, the second r0 is dropped, and the limit of five cuts off
  // r4 and r6.
  expect(explained).toEqual([2, 5, 0, 1, 3])
  expect(results.explanations).toHaveLength(5)
  expect(results.cluster?.status).toBe('crit')
})
