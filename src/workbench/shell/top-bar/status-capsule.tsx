// Shows where the user is: server, connection, database, schema and what is open, in the environment's colour.

import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import { databaseLabel } from '../../../shared/connections/database-label'
import { engineCaps } from '../../../shared/engines/engine-caps'
import { opensFile } from '../../../shared/engines/engine-facts'
import { shortServerVersion } from '../../connections/short-server-version'
import { connectionLabel } from '../../store/presentation/connection-label'
import type { CanvasMode } from '../../store/session/ui'
import { usePresentationWindowTitle } from './use-presentation-window-title'
import { usePresenting } from '../../store/presentation/use-presenting'
import { defaultSchemaName } from '../../store/tables/default-schema-name'
import { schemasInPath } from '../../store/tables/schema-of-sql'
import type { Session } from '../../store/session/session'
import { useActiveTabSelect } from '../../store/panes/use-active-tab'
import { useSession } from '../../store/use-session'
import type { WorkbenchTab } from '../../store/session/workbench-tab'
import { cn } from '../../ui/cn'
import { Spinner } from '../../ui/spinner'
import { Tag } from '../../ui/tag'
import { CapsuleButton, Seg, Sep } from './capsule-parts'
import { ConnectionSwitcher } from './connection-switcher'
import { OfflineCapsule } from './offline-capsule'
import { PlaceOfSql } from './place-of-sql'
import { SchemaSwitcher } from './schema-switcher'
import { useCapsuleFit } from './use-capsule-fit'

/**
 * The two empty spans balance what stands on either side of the capsule. With `--behind` at 120px
 * and `--before` at 40px, the left one asks for 80px and the right one for none. Their huge shrink
 * factor makes them give way long before the capsule does.
 */
export function StatusCapsule() {
  usePresentationWindowTitle()
  const state = useSession((session) => session.connectionState)
  const connection = useSession((session) => session.activeConfig)
  const tag = useSession(({ settings, activeConfig }) =>
    activeConfig ? settings.connectionTags[activeConfig.id] : undefined,
  )
  // A configuration can be set while the connection is still being made or has failed, so it
  // counts as live only in the state 'connected'. Otherwise `OfflineCapsule` takes the place of
  // the path.
  const live = state === 'connected' ? connection : null
  return (
    <>
      {/* Outside, so that the capsule has its text in the middle beside a notice as well. */}
      {live && (
        <span className="shrink-1000000 basis-[max(0px,var(--behind,0px)-var(--before,0px))]" />
      )}
      <div
        className={cn(
          'flex h-8.5 min-w-0 flex-auto items-center rounded-pill bg-(--capsule) pr-2 pl-3.5 whitespace-nowrap inset-ring inset-ring-line-soft',
          live && 'bg-(--capsule-live)',
          live && tag === 'prod' && 'bg-(--capsule-prod) text-white inset-ring-transparent',
        )}
      >
        <span className="sr-only">{STATE_WORD[state]}</span>
        {live ? (
          <>
            <Path connection={live} />
            {tag && (
              <Tag tag={tag} className={cn('ml-2 h-5 px-2', tag === 'prod' && 'bg-black/28')} />
            )}
          </>
        ) : (
          <OfflineCapsule />
        )}
      </div>
      {live && (
        <span className="shrink-1000000 basis-[max(0px,var(--before,0px)-var(--behind,0px))]" />
      )}
    </>
  )
}

/**
 * Read out by screen readers only. The `Record` type makes the compiler ask for a word when a
 * connection state is added.
 */
const STATE_WORD: Readonly<Record<Session['connectionState'], string>> = {
  connected: 'connected',
  connecting: 'connecting',
  error: 'error',
  idle: 'disconnected',
}

/**
 * Lays out the segments of a live connection from left to right. Segments that lack room are still
 * rendered and then hidden by their classes, because `useCapsuleFit` measures the real elements.
 */
function Path({ connection }: { connection: ConnectionConfig }) {
  const { name, engine } = connection
  const version = useSession((session) => session.serverVersion)
  // Tests only that the key exists, whatever is stored under it.
  const hasTunnel = useSession(({ settings }) => connection.id in settings.connectionSsh)
  const canvas = useSession((session) => session.canvasMode)
  // Undefined for engines without a schema switcher and until the schema is loaded. Both the
  // switcher and the warning about another schema are then left out.
  const schema = useSession((session) =>
    engineCaps(engine).schemaSwitcher && session.schema
      ? (session.currentSchema ?? defaultSchemaName(session.schema, connection)) // the one that the sidebar lists
      : undefined,
  )
  // A path without entries still yields a string and not undefined, so it counts as a place in the
  // comparison below.
  const place = useSession((session) => {
    const path = schemasInPath(session)
    return path && (path[0] ?? '')
  })
  // True when SQL runs in a schema other than the listed one, for example 'audit' first in the
  // path while the sidebar lists 'public'. It also changes which segments `useCapsuleFit` gives up
  // first.
  const isElsewhere = schema !== undefined && place !== undefined && place !== schema
  const path = useCapsuleFit(isElsewhere)
  // The database switched to in this session goes before the one in the saved connection.
  const used = useSession((session) => session.usedDatabase) ?? connection.database
  // For MySQL the database in use takes the part of the schema, so a table inside it is shown
  // without a prefix. A run counts only on the database screen, which keeps the spinner off the
  // others.
  const tab = useActiveTabSelect((active) => ({
    object: objectShown(canvas, active, engineCaps(engine).sql, engine === 'mysql' ? used : schema),
    run: canvas === 'database' && active?.queryRunState === 'running' ? runWord(active) : undefined,
  }))
  const presenting = usePresenting()
  const redisDb = useSession((session) => session.redisDb)
  // Redis databases are numbers; as a string, database 0 passes the test for an empty text below.
  // That test leaves the segment out where there is no name, as does a DuckDB name equal to the
  // connection's.
  const database =
    engine === 'redis'
      ? String(redisDb)
      : databaseText({ ...connection, database: used }, presenting)
  const usesTls = useSession((session) => session.usesTls)
  const transport = transportOf(connection, hasTunnel, usesTls)
  return (
    <div
      ref={path}
      className="flex min-w-0 flex-auto items-center justify-center-safe overflow-hidden data-[dropped~=database]:basis-full"
    >
      <span className="flex min-w-0 in-data-[dropped~=version]:hidden">
        <Seg>{shortServerVersion(version, engine)}</Seg>
        <Sep />
      </span>
      {!opensFile(engine) && (
        <span className="flex min-w-0 in-data-[dropped~=transport]:hidden">
          <Seg title={transport.title}>{transport.text}</Seg>
          <Sep />
        </span>
      )}
      <ConnectionSwitcher
        trigger={
          <CapsuleButton
            title="Switch connection"
            className="max-w-1/2 shrink-0 font-semibold in-data-[dropped~=database]:max-w-3/5 in-data-[dropped~=here]:max-w-10! in-data-[dropped~=object]:min-w-8 in-data-[dropped~=object]:shrink"
          >
            {connectionLabel(presenting, connection)}
          </CapsuleButton>
        }
      />
      {database !== '' && !(engine === 'duckdb' && database === name) && (
        <>
          <Sep className="in-data-[dropped~=database]:hidden" />
          <Seg
            data-database=""
            title={presenting ? undefined : filesOf(connection)}
            className={cn(keepWhole(database), 'in-data-[dropped~=database]:hidden')}
          >
            {database}
          </Seg>
        </>
      )}
      {schema !== undefined && <SchemaSwitcher current={schema} />}
      {isElsewhere && <PlaceOfSql listed={schema} place={place} />}
      {tab.object && (
        <>
          <Sep className="in-data-[dropped~=object]:hidden">/</Sep>
          <Seg className={cn(keepWhole(tab.object), 'in-data-[dropped~=object]:hidden')}>
            {tab.object}
          </Seg>
        </>
      )}
      {tab.run && <Spinner role="img" aria-label={tab.run} className="ml-2 size-3" />}
    </div>
  )
}

/** Keeps short texts whole. Beside a long name, database 11 would be cut to "1", and the settings to "Sett…". */
function keepWhole(text: string): string | undefined {
  // "11" gets `shrink-0`, while "customer_orders" with its 15 characters may be cut. Once the
  // database has been dropped, short texts may shrink too.
  return text.length <= 12 ? 'shrink-0 in-data-[dropped~=database]:shrink' : undefined
}

/**
 * How is the connection protected? TLS comes first: it covers the whole way, while a tunnel ends before the
 * server.
 */
function transportOf(
  { ssl, tls }: ConnectionConfig,
  hasTunnel: boolean,
  usesTls: boolean | null,
): { text: string; title: string } {
  // True only with `ssl` on as well; the mode alone does not count.
  const isIfAvailable = ssl && tls?.mode === 'prefer'
  // As long as `usesTls` is null, it is not known how the attempt ended, so the text promises
  // nothing.
  if (isIfAvailable && usesTls === null) {
    return { text: 'TLS (if available)', title: 'Unencrypted where the server offers no TLS' }
  }
  // In 'prefer' mode the actual outcome decides, otherwise the setting does. With 'prefer' and
  // `usesTls` false, the code goes on to the tunnel and may end at 'No TLS'.
  if (isIfAvailable ? usesTls : ssl) {
    // Both 'prefer' and 'insecure' are marked as unverified, so that plain 'TLS' is not shown for
    // them.
    const text = isIfAvailable || tls?.mode === 'insecure' ? 'TLS (unverified)' : 'TLS'
    return { text, title: 'Encrypted with TLS' }
  }
  return hasTunnel
    ? { text: 'SSH', title: 'Tunnelled over SSH' }
    : { text: 'No TLS', title: 'Unencrypted connection' }
}

function databaseText(connection: ConnectionConfig, presenting: boolean): string {
  // While presenting, a fixed word stands in for the label of a file database, so that the
  // audience does not see it.
  return presenting && opensFile(connection.engine) ? 'database' : databaseLabel(connection)
}

/**
 * Gives the tooltip of the database segment, one path per line with the attached files first.
 * Engines that open no file get none.
 */
function filesOf({ engine, database, duckdb }: ConnectionConfig): string | undefined {
  if (!opensFile(engine)) return undefined
  const paths = [...(duckdb?.files ?? []), database].filter((path) => path && path !== ':memory:')
  // When filtering leaves nothing, as for a database that is purely in memory, the tooltip falls
  // back to the raw value ':memory:'.
  return paths.join('\n') || database
}

const SCREEN_NAME: Readonly<Record<Exclude<CanvasMode, 'database'>, string>> = {
  monitor: 'Health',
  history: 'History',
  settings: 'Settings',
  connections: 'Connections',
}

/**
 * Names what is open, as the last segment. Screens other than the database have fixed names;
 * there, the active tab does not matter.
 */
function objectShown(
  canvas: CanvasMode,
  tab: WorkbenchTab | undefined,
  speaksSql: boolean,
  schema: string | undefined,
): string | undefined {
  if (canvas !== 'database') return SCREEN_NAME[canvas]
  if (tab?.kind === 'table' && tab.tableName) {
    // Adds the table's own schema when it is not the chosen one, which stands before the table's name.
    const isElsewhere = schema !== undefined && tab.tableSchema !== schema
    // With 'public' chosen, a table `log` in 'audit' becomes "audit.log", and one in 'public'
    // stays "log".
    return isElsewhere ? `${tab.tableSchema}.${tab.tableName}` : tab.tableName
  }
  // In engines without SQL, a tab of kind 'sql' holds their overview. Without a tab the result is
  // undefined and the segment is left out.
  return tab?.kind === 'sql' && !speaksSql ? 'Overview' : tab?.title
}

/**
 * Called only for a tab whose `queryRunState` is 'running', so each phase not named here can be
 * read as a running query.
 */
function runWord({ queryLifecycle: { phase } }: WorkbenchTab): string {
  if (phase === 'cancelling') return 'Cancelling query'
  return phase === 'queued' ? 'Query queued' : 'Query running'
}
