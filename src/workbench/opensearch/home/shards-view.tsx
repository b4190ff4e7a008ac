// Where each shard of the cluster is, and why it is there or nowhere.

import { useRef, useState } from 'react'
import { ipc } from '../../base/ipc'
import { Pill } from '../../ui/pill'
import { assertFromCluster } from '../ask-cluster'
import { errMessage } from '../err-message'
import type { CatRow } from './cat-rows'
import { CatTable } from './cat-table'
import { ShownDocument } from './shown-document'

const PATH =
  '/_cat/shards?format=json&h=index,shard,prirep,state,docs,store,node,unassigned.reason&s=index,shard'

const WIDTHS = { index: 220, shard: 60, prirep: 60, state: 110, docs: 90, store: 90, node: 160 }

export function ShardsView() {
  const [explanation, setExplanation] = useState<{ shard: string; answer: unknown }>()
  // The number of the latest question. It is a ref because a change of it has nothing to draw.
  const newest = useRef(0)

  async function explain(row: CatRow) {
    const call = ++newest.current
    const answer = await explainAllocation(row)
    // Answers can arrive out of order. If a second shard is asked about while the first is
    // pending, the counter is 2, and the late answer of call 1 is dropped instead of replacing the
    // newer one.
    if (call !== newest.current) return
    setExplanation({ shard: `${String(row.index)} ${String(row.shard)}`, answer })
  }

  return (
    <>
      <CatTable
        path={PATH}
        label="shards"
        widths={WIDTHS}
        actions={(selected) => (
          <Pill
            disabled={!selected}
            title="Why is this shard where it is (or unassigned)?"
            onClick={() => selected && void explain(selected)}
          >
            Explain allocation
          </Pill>
        )}
      />
      {explanation && (
        <ShownDocument
          title={`Allocation explain — ${explanation.shard}`}
          value={explanation.answer}
          onClose={() => setExplanation(undefined)}
        />
      )}
    </>
  )
}

/** Asks the cluster why a shard is where it is. A refusal explains as well, so it is an answer like any other. */
async function explainAllocation({ index, shard, prirep }: CatRow): Promise<unknown> {
  // The cat rows hold text, while this request wants a number and a boolean: shard '0' with prirep
  // 'p' becomes shard 0 and primary true, and 'r' becomes primary false.
  const body = JSON.stringify({ index, shard: Number(shard), primary: prirep === 'p' })
  const path = '/_cluster/allocation/explain'
  try {
    const answer = await ipc.os.request({ method: 'POST', path, body })
    assertFromCluster(answer)
    return answer.body
  } catch (error) {
    // A failed request or check turns into a value of the same kind as an answer, so ShownDocument
    // can display it and explain needs no catch of its own.
    return { error: errMessage(error) }
  }
}
