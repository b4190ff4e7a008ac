// What the nodes of a cluster are doing, from its list of tasks.

import { isRecord } from '../../../shared/is-record'

export interface TaskRow {
  readonly id: string
  readonly action: string
  readonly node: string
  readonly running: string // for how long
  readonly cancellable: boolean
  readonly description: string
}

/**
 * Flattens the tasks, which the answer groups by node, into one list sorted by action. The key of
 * each task becomes its id, and the name of the node is copied onto each of its rows. Parts of an
 * unexpected shape are passed over, so the result is at worst empty.
 */
export function taskRows(body: unknown): readonly TaskRow[] {
  const nodes = isRecord(body) && isRecord(body.nodes) ? Object.values(body.nodes) : []
  return nodes
    .filter(isRecord)
    .flatMap(({ name, tasks }) =>
      Object.entries(isRecord(tasks) ? tasks : {}).map(([id, task]) => taskRow(id, name, task)),
    )
    .sort((a, b) => byName.compare(a.action, b.action))
}

function taskRow(id: string, node: unknown, task: unknown): TaskRow {
  const {
    action,
    description,
    cancellable,
    running_time_in_nanos: nanos,
  } = isRecord(task) ? task : {}
  return {
    id,
    action: textOf(action),
    node: textOf(node),
    description: textOf(description),
    running: durationText(Number(nanos ?? 0)),
    cancellable: cancellable === true,
  }
}

/**
 * Switches unit at one second: 1,500,000,000 gives 1.5 s and 250,000,000 gives 250 ms. Anything
 * below half a millisecond rounds to 0 ms.
 */
function durationText(nanos: number): string {
  return nanos >= 1e9 ? `${(nanos / 1e9).toFixed(1)} s` : `${Math.round(nanos / 1e6)} ms`
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

const byName = new Intl.Collator()
