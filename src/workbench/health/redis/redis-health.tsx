// Redis's health screen: cheap checks that run by themselves, and a sample of the keys on request.

import { useSession } from '../../store/use-session'
import { CodeBlock } from '../../ui/code-block'
import { ScrollBody } from '../../ui/scroll-body'
import { LastRead } from '../activity/last-read'
import type { HealthScreenProps } from '../health-screens'
import { CheckSection } from '../result/check-section'
import { HealthTile, TileStrip } from '../result/health-tile'
import { useCheckRun } from '../result/use-check-run'
import { redisChecks, type RedisChecks } from './checks/redis-checks'
import { ClientTable } from './client-table'
import { SampleSection } from './sample/sample-section'
import { useKeySample } from './sample/use-key-sample'

/**
 * Stands in for both key tiles until there is a sample, since the checks that run by themselves do
 * not look at single keys.
 */
const NOT_SAMPLED = { status: 'unknown', summary: 'Run a sample' } as const

/**
 * Joins two independent sources: the run of `redisChecks`, which fills `results`, and the key
 * sample, which waits for the user.
 */
export function RedisHealth({ refreshes }: HealthScreenProps) {
  const db = useSession((session) => session.redisDb)
  // False as well while no overview of the server has been loaded.
  const isCluster = useSession(({ redisOverview }) => redisOverview?.mode === 'cluster')
  // The space keeps the pairs apart: database 1 at refresh 12 gives "1 12" and database 11 at
  // refresh 2 gives "11 2", where both would be "112" without it.
  const { results, readAt, start } = useCheckRun<RedisChecks>(`${db} ${refreshes}`, () =>
    redisChecks(db),
  )
  // The checks yield their results one by one, so each of these can still be undefined while later
  // ones are pending. That is why the client rows fall back to an empty list below.
  const { memory, latency, doctor, slowLog, clients, clientRows } = results
  const sampling = useKeySample()
  const { sample, running } = sampling
  // The two key tiles wait for different lengths of time. Big keys has no state only during this
  // step, while Hot keys has none until the whole run is over, because the counters are read after
  // the weighing.
  const isWeighing = running?.step === 'weighing'

  // The doctor's report is left out when latency could not be judged, even if the server sent one.
  // Killing a client calls `start`, which runs the checks again, so the table shows who is still
  // connected.
  return (
    <>
      <TileStrip>
        <HealthTile label="Memory" state={memory} />
        <HealthTile label="Latency" state={latency} />
        <HealthTile label="Slow log" state={slowLog} />
        <HealthTile label="Clients" state={clients} />
        <HealthTile
          label="Big keys"
          state={isWeighing ? undefined : (sample?.bigKeys ?? NOT_SAMPLED)}
        />
        <HealthTile
          label="Hot keys"
          state={running ? undefined : (sample?.hotKeys ?? NOT_SAMPLED)}
        />
      </TileStrip>
      <ScrollBody className="border-t border-line">
        <div className="flex max-w-240 flex-col gap-6 px-4 py-3">
          <p className="-mb-4 h-4 self-end text-12 text-fg-2 tabular-nums">
            {readAt && <LastRead at={readAt} />}
          </p>
          <SampleSection sampling={sampling} db={db} />
          {isCluster && (
            <p className="text-12 text-fg-2">
              Memory, latency, slow log and clients are those of the first node of the cluster. The
              key sample covers all nodes.
            </p>
          )}
          <CheckSection title="Memory" result={memory} isLoading />
          <CheckSection title="Latency" result={latency} isLoading />
          {doctor && latency?.status !== 'unknown' && (
            <details className="-mt-4">
              <summary className="w-fit rounded-xs text-12 text-fg-2 outline-none hover:text-fg focus-visible:shadow-focus">
                LATENCY DOCTOR report
              </summary>
              <CodeBlock className="mt-2 max-h-80 overflow-y-auto">{doctor}</CodeBlock>
            </details>
          )}
          <CheckSection title="Slow log summary" result={slowLog} isLoading />
          <div className="flex flex-col gap-2">
            <CheckSection title="Clients" result={clients} isLoading />
            <ClientTable clients={clientRows ?? []} onKilled={() => void start()} />
          </div>
        </div>
      </ScrollBody>
    </>
  )
}
