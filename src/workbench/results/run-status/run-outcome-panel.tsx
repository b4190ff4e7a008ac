import { CircleAlert, CircleSlash, ShieldCheck, TriangleAlert, Unplug } from 'lucide-react'
import type { ReactNode } from 'react'
import { engineCaps } from '../../../shared/engines/engine-caps'
import { codeStart } from '../../../shared/sql/sql-reading'
import {
  formatElapsed,
  type QueryLifecycle,
  type QueryPhase,
} from '../../store/session/query-lifecycle'
import { useShownError } from '../../store/presentation/use-shown-error'
import { useSession } from '../../store/use-session'
import { schemaOfTable } from '../../store/tables/schema-of-sql'
import { writeTarget } from '../../store/query/write-target'
import { Button } from '../../ui/button'
import { CodeBlock } from '../../ui/code-block'
import { LongText } from '../../ui/long-text'
import { RunningMutations } from './running-mutations'

export interface RunOutcomePanelProps {
  lifecycle: QueryLifecycle | undefined
  error: string | null
  isHeldBack?: boolean // by a Safe Run, until the user has decided about it
  children?: ReactNode // what else there is to say or to do about it
}

/** Shows how a run ended that did not succeed, in the server's own words. */
export function RunOutcomePanel(props: RunOutcomePanelProps) {
  const { lifecycle, error: told, isHeldBack = false, children } = props
  const error = useShownError()(told)
  const phase = lifecycle?.phase ?? 'failed'
  const { Icon, title, tone } = isHeldBack ? heldBack : (looks[phase] ?? failed)
  // The runner adds to the server's words which statement of a script they are about.
  const [added = '', which] = / \((statement \d+ of \d+)\)$/.exec((error ?? '').slice(-80)) ?? []
  const words = (error ?? '').slice(0, (error ?? '').length - added.length)
  const [message = ''] = words.split('\n', 1)
  const details = words.slice(message.length + 1).replace(/^(?:[ \t]*\n)+/, '')
  const elapsed =
    lifecycle?.elapsedMs !== undefined && `after ${formatElapsed(lifecycle.elapsedMs)}`
  return (
    <section aria-label="Outcome" className="flex flex-col items-start gap-2.5 p-4 select-text">
      <div className="flex flex-col gap-1">
        <h2 className="flex items-center gap-1.5">
          <Icon className={tone} />
          <span className="font-semibold">{title}</span>
          <span className="text-fg-2">{[elapsed, which].filter(Boolean).join(' · ')}</span>
        </h2>
        <p className="font-mono wrap-anywhere">
          <LongText>{message}</LongText>
        </p>
      </div>
      {details && (
        <CodeBlock className="max-w-full">
          <LongText>{details}</LongText>
        </CodeBlock>
      )}
      {phase === 'disconnected' && (
        <p className="text-fg-2">Run it again once the connection is back.</p>
      )}
      {phase === 'unknown' && <WhatToCheck {...lifecycle} />}
      {children}
    </section>
  )
}

function WhatToCheck({ sql = '', startedAt }: Pick<QueryLifecycle, 'sql' | 'startedAt'>) {
  const isConnected = useSession((session) => session.connectionState === 'connected')
  const engine = useSession(({ activeConfig }) => activeConfig?.engine)
  const hasMutations = engineCaps(engine).asyncMutations
  // What goes on in the background has to be found, whatever comment stands before the statement.
  const target = writeTarget(hasMutations ? sql.slice(codeStart(sql, engine)) : sql)
  function openTarget({ schema, table }: NonNullable<typeof target>) {
    const session = useSession.getState()
    const place = schemaOfTable(session, { schema, table })
    void session.openTable(place, table, { newTab: true, preview: false })
  }
  return (
    <>
      <p className="text-fg-2">
        Nothing was re-run. Look at the data before you run it again.
        {!target && ' Query the tables this statement touches to see whether it landed.'}
      </p>
      {target && (
        <Button
          type="button"
          size="sm"
          disabled={!isConnected}
          title={isConnected ? undefined : 'Connect again to look at the data.'}
          onClick={() => openTarget(target)}
        >
          Check the data
        </Button>
      )}
      {target && hasMutations && isConnected && startedAt !== undefined && (
        <RunningMutations target={target} since={startedAt} />
      )}
    </>
  )
}

const failed = { Icon: CircleAlert, title: 'Query failed', tone: 'text-danger-text' }

const heldBack = { Icon: ShieldCheck, title: 'A Safe Run waits', tone: 'text-accent' }
const looks: Partial<Record<QueryPhase, typeof failed>> = {
  idle: { Icon: CircleSlash, title: 'Not run', tone: 'text-warning-text' },
  cancelled: { Icon: CircleSlash, title: 'Query cancelled', tone: 'text-fg-2' },
  disconnected: { Icon: Unplug, title: 'Disconnected', tone: 'text-danger-text' },
  unknown: { Icon: TriangleAlert, title: 'Outcome unknown', tone: 'text-warning-text' },
}
