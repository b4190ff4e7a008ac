import { ChevronDown, Copy, Lock } from 'lucide-react'
import { useMemo } from 'react'
import { OS_HTTP_METHODS } from '../../../shared/opensearch/read-policy'
import type { OpenedRawResponse } from '../../../shared/opensearch/open-raw-response'
import { layOutJson } from '../../../shared/json-text'
import type { OsConsoleTabState } from '../../store/opensearch/os-tab-state'
import { useOsWriteAccess } from '../../store/opensearch/os-write-access'
import { useConsoleTab, useOsStore } from '../../store/opensearch/use-os-store'
import { cn } from '../../ui/cn'
import { EmptyState } from '../../ui/empty-state'
import { Input } from '../../ui/input'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Pill } from '../../ui/pill'
import { Popover, PopoverTrigger } from '../../ui/popover'
import { kbd } from '../../ui/shortcut'
import { Strip } from '../../ui/strip'
import { useCopied } from '../../ui/use-copied'
import { ServerAnswer, type ServerAnswerProps } from '../server-answer'
import { formatMs } from '../display-texts'
import { useDocumentMasking, type DocumentMasking } from '../documents/document-masking'
import { isRunShortcut } from '../is-run-shortcut'
import { OsBadge } from '../os-badge'
import { OsCodeEditor } from '../os-code-editor'
import { QueryErrorPanel } from '../query-error-panel'
import { QueryLibraryMenu } from '../query-library-menu'
import { CancelPill, RunPill } from '../run-pill'
import { RunningState } from '../running-state'
import { TimeoutMenu } from '../timeout-menu'
import { cancelRequest, isSameRequest, requestLine, sendRequest, writes } from './send-request'

type ConsoleProps = { tabId: string }

/** Sends any request to the cluster, and shows the answer beside it. Use the tab's id as its React `key`. */
export function OsConsoleView({ tabId }: ConsoleProps) {
  const { body } = useConsoleTab(tabId)
  return (
    <div
      onKeyDown={(event) => {
        if (!isRunShortcut(event)) return
        event.preventDefault()
        void sendRequest(tabId)
      }}
      className="@container/console flex min-h-0 flex-1 flex-col"
    >
      <RequestBar tabId={tabId} />
      <div className="flex min-h-0 flex-1 @max-[480px]/console:flex-col">
        <section className="flex min-h-0 min-w-0 flex-1 flex-col">
          <PaneHead>Body (JSON, or NDJSON for _bulk / _msearch)</PaneHead>
          <OsCodeEditor
            tabId={tabId}
            language="json"
            ariaLabel="Request body"
            value={body}
            onChange={(body) => patch(tabId, { body })}
            onRun={() => void sendRequest(tabId)}
            className="flex-1"
          />
        </section>
        <ResponsePane tabId={tabId} />
      </div>
      <Footer tabId={tabId} />
    </div>
  )
}

function RequestBar({ tabId }: ConsoleProps) {
  const { method, path, body, timeoutMs, running } = useConsoleTab(tabId)
  return (
    <Strip className="@container/bar h-auto min-h-9 flex-wrap justify-end py-1">
      <Popover>
        <PopoverTrigger asChild>
          <Pill aria-label={`Method ${method}`} className="font-mono">
            {method}
            <ChevronDown className="size-3" />
          </Pill>
        </PopoverTrigger>
        <MenuContent aria-label="Method">
          {OS_HTTP_METHODS.map((choice) => (
            <MenuItem
              key={choice}
              label={<span className="font-mono">{choice}</span>}
              checked={choice === method}
              onClick={() => patch(tabId, { method: choice })}
            />
          ))}
        </MenuContent>
      </Popover>
      <Input
        value={path}
        onChange={(event) => patch(tabId, { path: event.target.value })}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
          event.preventDefault()
          void sendRequest(tabId)
        }}
        aria-label="Request path"
        placeholder="/_cat/indices?v"
        spellCheck={false}
        autoComplete="off"
        className="h-6 w-40 grow font-mono"
      />
      <CancelPill running={running} onCancel={() => cancelRequest(tabId)} />
      <WriteBadge tabId={tabId} />
      <ExamplesMenu tabId={tabId} />
      <QueryLibraryMenu
        kinds={['console']}
        current={{ kind: 'console', text: body, method, path }}
        onPick={(entry) =>
          patch(tabId, {
            method: OS_HTTP_METHODS.find((known) => known === entry.method) ?? 'GET',
            path: entry.path ?? path,
            body: entry.text,
          })
        }
      />
      <TimeoutMenu value={timeoutMs} onChange={(timeoutMs) => patch(tabId, { timeoutMs })} />
      <RunPill
        running={running}
        disabled={path.trim() === ''}
        onRun={() => void sendRequest(tabId)}
      />
    </Strip>
  )
}

function WriteBadge({ tabId }: ConsoleProps) {
  const { method, path, body } = useConsoleTab(tabId)
  const { canWrite, reason } = useOsWriteAccess()
  const isWrite = useMemo(() => writes({ method, path, body }), [method, path, body])
  if (!isWrite) return null
  return (
    <span
      title={reason ?? 'This request writes to the cluster'}
      className="flex items-center gap-1 px-1"
    >
      {!canWrite && <Lock className="text-fg-3" />}
      <OsBadge tone={canWrite ? 'warn' : 'neutral'}>write</OsBadge>
    </span>
  )
}

function ExamplesMenu({ tabId }: ConsoleProps) {
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Pill>
          Examples
          <ChevronDown className="size-3" />
        </Pill>
      </PopoverTrigger>
      <MenuContent aria-label="Examples" align="end">
        {EXAMPLES.map(({ label, path }) => (
          <MenuItem
            key={path}
            label={label}
            hint="GET"
            onClick={() => patch(tabId, { method: 'GET', path, body: '' })}
          />
        ))}
      </MenuContent>
    </Popover>
  )
}

function ResponsePane({ tabId }: ConsoleProps) {
  const { response, running, sent, ...typed } = useConsoleTab(tabId)
  const isOutdated = !running && sent !== null && !isSameRequest(sent, typed)
  return (
    <section
      aria-label="Response"
      className="flex min-h-0 min-w-0 flex-1 flex-col border-l border-line bg-background @max-[480px]/console:border-t @max-[480px]/console:border-l-0"
    >
      <PaneHead>
        Response
        {response && !running && (
          <OsBadge tone={statusTone(response.status)}>{response.status}</OsBadge>
        )}
        {isOutdated && (
          <span title={requestLine(sent)} className="min-w-0 truncate">
            to an earlier request: <span className="font-mono">{requestLine(sent)}</span>
          </span>
        )}
      </PaneHead>
      <Response tabId={tabId} />
    </section>
  )
}

function Response({ tabId }: ConsoleProps) {
  const { error, running, response } = useConsoleTab(tabId)
  const masking = useDocumentMasking()
  const answer = useMemo(() => response && answerOf(response, masking), [response, masking])
  if (error !== null) return <QueryErrorPanel title="Request failed" message={error} />
  if (running) return <RunningState label="Sending…" />
  if (answer !== null) return <ServerAnswer {...answer} />
  return (
    <EmptyState
      title="No response yet"
      hint={`Pick a method and path, then press Run (${kbd('⏎')}).`}
    />
  )
}

function Footer({ tabId }: ConsoleProps) {
  const { error, response, running } = useConsoleTab(tabId)
  const masking = useDocumentMasking()
  const [isCopied, copy] = useCopied(async () => {
    const { text, isJson } = answerOf(response!, masking)
    await navigator.clipboard.writeText(
      isJson ? await laidOut(text) : JSON.stringify(text.join('')),
    )
  })
  if (error !== null || !response) return null
  return (
    <Strip
      footer
      className={cn('gap-3 pl-4 text-12 text-fg-2 tabular-nums', running && 'opacity-60')}
    >
      <span>HTTP {response.status}</span>
      <span className="mr-auto">{formatMs(response.durationMs)}</span>
      <Pill onClick={copy}>
        <Copy />
        {isCopied ? 'Copied' : 'Copy response'}
      </Pill>
    </Strip>
  )
}

function PaneHead({ children }: { children: React.ReactNode }) {
  return (
    <h3 className="flex h-7 shrink-0 items-center gap-2 truncate border-b border-line-soft bg-background px-4 text-12 text-fg-2">
      {children}
    </h3>
  )
}

/** Returns the answer as the cluster sent it, so that numbers keep every digit. Only a refusal was parsed before. */
function answerOf(
  { body, pieces, isJson = false }: OpenedRawResponse,
  masking: DocumentMasking,
): ServerAnswerProps {
  const text = pieces ?? (typeof body === 'string' ? [body] : undefined)
  return text
    ? { text: masking.pieces(text), isJson }
    : { text: [JSON.stringify(masking.whole(body))], isJson: true }
}

/** Formats JSON in steps, between which the window can respond. */
async function laidOut(json: readonly string[]): Promise<string> {
  const blocks: string[] = []
  let pauseAt = performance.now() + STEP_MS
  for (const block of layOutJson(json, LINES_OF_STEP)) {
    blocks.push(block)
    if (performance.now() < pauseAt) continue
    await new Promise((resolve) => setTimeout(resolve))
    pauseAt = performance.now() + STEP_MS
  }
  return blocks.join('\n')
}

const STEP_MS = 12
const LINES_OF_STEP = 1_000

function statusTone(status: number) {
  if (status >= 500) return 'danger'
  return status >= 400 ? 'warn' : 'neutral'
}

function patch(tabId: string, change: Partial<OsConsoleTabState>): void {
  useOsStore.getState().patchConsole(tabId, change)
}

const EXAMPLES = [
  { label: 'Cluster health', path: '/_cluster/health' },
  { label: 'Indices', path: '/_cat/indices?v&s=index' },
  { label: 'Nodes', path: '/_cat/nodes?v' },
  { label: 'Shards', path: '/_cat/shards?v' },
  { label: 'Cluster settings', path: '/_cluster/settings?include_defaults=false' },
  { label: 'Tasks', path: '/_tasks?detailed' },
]
