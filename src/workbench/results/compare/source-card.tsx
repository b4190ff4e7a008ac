import { Ellipsis, FileCode, Table2 } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { counted } from '../../../shared/plural'
import { useShownError } from '../../store/presentation/use-shown-error'
import { useConnectionLabel } from '../../store/presentation/connection-label'
import type { CompareSide, SideName } from '../../store/compare/compare-session'
import { useCompare } from '../../store/compare/use-compare'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Popover, PopoverTrigger } from '../../ui/popover'
import { useNow } from '../../ui/use-now'
import { comparableTabs, seedForTab } from './compare-sources'
import { formatCaptured } from './compared-text'
import { QueryEditor } from './query-editor'

export interface SourceCardProps {
  readonly tabId: string
  readonly side: SideName
  readonly of: CompareSide
}

/** Where the rows of one side come from, and how they may be replaced. */
export function SourceCard({ tabId, side, of }: SourceCardProps) {
  const [mode, setMode] = useState<'state' | 'query' | 'choose'>('state')
  const { setSide, rerunSide, clearSide } = useCompare.getState()
  const letter = side.toUpperCase()
  const isEmpty = of.status === 'empty'
  const title = [useConnectionLabel()({ name: of.connectionName }), of.tabTitle]
    .filter(Boolean)
    .join(' · ')

  return (
    <section
      aria-label={`Side ${letter}`}
      className="flex min-w-0 flex-1 basis-0 flex-col gap-2 px-3.5 py-2.5"
    >
      <header className="flex h-5 items-center gap-2">
        <span className="flex size-4.5 shrink-0 items-center justify-center rounded-xs bg-control text-11 font-semibold">
          {letter}
        </span>
        <h2 className="min-w-0 flex-1 truncate font-semibold">
          {isEmpty || !title ? `Side ${letter}` : title}
        </h2>
        {!isEmpty && (
          <Popover>
            <PopoverTrigger asChild>
              <IconButton variant="plain" label={`Change side ${letter}`}>
                <Ellipsis />
              </IconButton>
            </PopoverTrigger>
            <MenuContent aria-label={`Change side ${letter}`} align="end">
              <MenuItem
                label="Run again"
                disabled={!of.sql.trim()}
                onClick={() => rerunSide(tabId, side)}
              />
              <MenuItem label="Edit query…" onClick={() => setMode('query')} />
              <MenuItem label="Use a different source…" onClick={() => setMode('choose')} />
              <MenuItem label="Clear" onClick={() => clearSide(tabId, side)} />
            </MenuContent>
          </Popover>
        )}
      </header>
      {mode === 'query' ? (
        <QueryEditor
          side={side}
          connectionId={of.connectionId}
          sql={of.sql}
          onRun={(connectionId, sql) => {
            setMode('state')
            const { secretValues } = of
            setSide(tabId, side, { kind: 'query', connectionId, sql, secretValues })
          }}
          onCancel={() => setMode('state')}
        />
      ) : isEmpty || mode === 'choose' ? (
        <SourceChoice
          tabId={tabId}
          side={side}
          onQuery={() => setMode('query')}
          onDone={() => setMode('state')}
          canCancel={!isEmpty}
        />
      ) : (
        <SideState tabId={tabId} side={side} of={of} onEdit={() => setMode('query')} />
      )}
    </section>
  )
}

function SourceChoice({
  tabId,
  side,
  canCancel,
  onQuery,
  onDone,
}: Pick<SourceCardProps, 'tabId' | 'side'> & {
  canCancel: boolean
  onQuery: () => void
  onDone: () => void
}) {
  return (
    <>
      <p className="text-12 text-fg-2">
        Take the rows from a result tab, or run a query on any saved connection.
      </p>
      <div className="flex flex-wrap gap-2">
        <Popover>
          <PopoverTrigger asChild>
            <Button type="button" size="sm" data-work={canCancel ? undefined : ''}>
              Result tab…
            </Button>
          </PopoverTrigger>
          <MenuContent aria-label="Result tabs">
            <TabPicker
              tabId={tabId}
              onPick={(picked) => {
                onDone()
                const tab = useSession.getState().tabs.find(({ id }) => id === picked)
                const seed = tab && seedForTab(tab)
                if (seed) useCompare.getState().setSide(tabId, side, seed)
              }}
            />
          </MenuContent>
        </Popover>
        <Button type="button" size="sm" onClick={onQuery}>
          Run a query…
        </Button>
        {canCancel && (
          <Button type="button" size="sm" variant="ghost" onClick={onDone}>
            Cancel
          </Button>
        )}
      </div>
    </>
  )
}

function TabPicker({ tabId, onPick }: { tabId: string; onPick: (tabId: string) => void }) {
  const candidates = comparableTabs(useSession((session) => session.tabs)).filter(
    ({ tab }) => tab.id !== tabId,
  )
  if (candidates.length === 0) {
    return (
      <p className="max-w-70 px-2 py-1 text-12 text-fg-2">
        No tab has results yet. Run a query in another tab, or run one here.
      </p>
    )
  }
  return candidates.map(({ tab, note }) => (
    <MenuItem
      key={tab.id}
      icon={tab.kind === 'table' ? <Table2 /> : <FileCode />}
      label={tab.title}
      hint={note}
      onClick={() => onPick(tab.id)}
    />
  ))
}

function SideState({ tabId, side, of, onEdit }: SourceCardProps & { onEdit: () => void }) {
  const shown = useShownError()
  const { clearSide, rerunSide } = useCompare.getState()
  const sql = of.sql.replace(/\s+/g, ' ').trim()
  return (
    <>
      {of.status === 'loading' && (
        <p className="flex items-center gap-2">
          <Elapsed of={of} />
          <Button
            type="button"
            variant="link"
            title="Stop waiting for this side. The server may finish the query on its own."
            onClick={() => clearSide(tabId, side)}
          >
            Stop waiting
          </Button>
        </p>
      )}
      {of.status === 'error' && (
        <>
          <p role="alert" className="max-h-24 overflow-auto text-danger-text select-text">
            {shown(of.error)}
          </p>
          {sql !== '' && (
            <div className="flex gap-2">
              <Button type="button" size="sm" onClick={() => rerunSide(tabId, side)}>
                Try again
              </Button>
              <Button type="button" size="sm" onClick={onEdit}>
                Edit query…
              </Button>
            </div>
          )}
        </>
      )}
      {of.status === 'ready' && (
        <p className="truncate text-fg-2 tabular-nums">
          {counted(of.rowCount, 'row')} · captured {formatCaptured(of.capturedAt)}
          {of.truncated && <Warning> · truncated</Warning>}
        </p>
      )}
      {sql !== '' && (
        <p title={of.sql} className="truncate font-mono text-12 text-fg-2">
          {sql}
        </p>
      )}
    </>
  )
}

function Warning({ children }: { children: ReactNode }) {
  return <span className="text-warning-text">{children}</span>
}

function Elapsed({ of }: { of: CompareSide }) {
  const now = useNow(250)
  const seconds = Math.max(0, now - (of.startedAt ?? now)) / 1000
  return (
    <span role="status" className="min-w-0 truncate tabular-nums">
      Running on {useConnectionLabel()({ name: of.connectionName })}… {seconds.toFixed(1)}s
    </span>
  )
}
