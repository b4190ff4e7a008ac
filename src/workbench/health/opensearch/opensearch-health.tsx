// OpenSearch's health screen: the cluster and its unassigned shards, the disks, and what keeps the nodes busy.

import { SectionHeading } from '../../ui/section-heading'
import { ScrollBody } from '../../ui/scroll-body'
import { LastRead } from '../activity/last-read'
import type { HealthScreenProps } from '../health-screens'
import { CheckSection } from '../result/check-section'
import { HealthTile, TileStrip } from '../result/health-tile'
import { useCheckRun } from '../result/use-check-run'
import type { AllocationExplanation } from './allocation'
import { openSearchChecks, type OpenSearchChecks } from './opensearch-checks'

/**
 * Draws the tiles and the sections from the same three results, so a tile and its section cannot
 * disagree. The explanations stand between the cluster section and the disks, because they tell
 * why the shards reported there have no node.
 */
export function OpenSearchHealth({ refreshes }: HealthScreenProps) {
  // The generator function is handed over uncalled, together with the refresh count as text. The
  // hook can thus begin a new run itself when that text changes.
  const { results, readAt } = useCheckRun<OpenSearchChecks>(String(refreshes), openSearchChecks)
  // Before the first part arrives every key is undefined. The tiles and sections take undefined as
  // their state, but the explanations are measured by length below and therefore need the empty
  // list as default.
  const { cluster, explanations = [], disks, threads } = results
  return (
    <>
      <TileStrip wide>
        <HealthTile label="Cluster" state={cluster} />
        <HealthTile label="Disk watermarks" state={disks} />
        <HealthTile label="Hot threads" state={threads} />
      </TileStrip>
      <ScrollBody className="border-t border-line">
        <div className="flex max-w-240 flex-col gap-6 px-4 py-3">
          <p className="-mb-4 h-4 self-end text-12 text-fg-2 tabular-nums">
            {readAt && <LastRead at={readAt} />}
          </p>
          <CheckSection title="Cluster health and unassigned shards" result={cluster} isLoading />
          {explanations.length > 0 && <Explanations explanations={explanations} />}
          <CheckSection title="Disk usage and watermarks per node" result={disks} isLoading />
          <CheckSection title="Hot threads" result={threads} isLoading />
        </div>
      </ScrollBody>
    </>
  )
}

/**
 * Rendered only for a non-empty list, otherwise the heading would stand above nothing. The key of
 * an entry joins index, shard and primary, the same three values by which the questions to the
 * cluster were made distinct. Causes use their own text as key, so the texts within one
 * explanation have to differ. An empty reason and an undefined fix leave out their paragraph; a
 * shard held back by an unfamiliar decider, for example, shows its causes without a fix.
 */
function Explanations({ explanations }: { explanations: readonly AllocationExplanation[] }) {
  return (
    <section aria-label="Allocation explanations" className="flex flex-col gap-1.5">
      <SectionHeading>Why shards are unassigned</SectionHeading>
      <ul className="flex flex-col gap-2">
        {explanations.map(({ index, shard, primary, reason, causes, fix }) => (
          <li
            key={`${index} ${shard} ${primary}`}
            className="flex flex-col gap-1 rounded-sm bg-control px-3 py-2 wrap-anywhere select-text"
          >
            <p className="font-mono font-medium">
              {index} shard {shard} ({primary ? 'primary' : 'replica'})
            </p>
            {reason !== '' && <p className="text-12 text-fg-2">{reason}</p>}
            <ul className="list-disc pl-4 text-12 text-fg-2">
              {causes.map((cause) => (
                <li key={cause}>{cause}</li>
              ))}
            </ul>
            {fix !== undefined && (
              <p className="text-12">
                <strong className="font-semibold">Fix:</strong> {fix}
              </p>
            )}
          </li>
        ))}
      </ul>
    </section>
  )
}
