/*
 * Draws the line below an open key: controls on the left, facts about the key on the right. The
 * model decides on the string views, the summary and the button for more rows, while the raw data
 * of the reading supplies stream groups, memory, idle time and encoding. It keeps no state: a
 * picked view goes back to the parent, and more elements are asked for through the reading.
 */
import { Plus } from 'lucide-react'
import { formatBytes } from '../../base/format-bytes'
import { Pill } from '../../ui/pill'
import { Segmented } from '../../ui/segmented'
import { Spinner } from '../../ui/spinner'
import { ViewFooter } from '../../ui/view-footer'
import { formatSeconds } from '../time-texts'
import type { KeyViewModel } from './key-model'
import { footerSummary } from './key-texts'
import { StreamGroups } from './stream-groups'
import type { StringView } from './string-body'
import { PAGE, type KeyReading } from './use-key-reading'

export interface KeyFooterProps {
  reading: KeyReading
  /**
   * May be null, in which case the summary, the string views and the load button are left out.
   */
  model: KeyViewModel | null
  stringView: StringView
  /**
   * Renames Raw to Escaped and marks it as selected when the view is auto. The parent's choice
   * stays auto, so it applies again for a string that is text.
   */
  isBinary: boolean
  onStringView: (view: StringView) => void
}

export function KeyFooter(props: KeyFooterProps) {
  const { reading, model, stringView, isBinary, onStringView } = props
  // A cursor of null means that there is no further page to load. Memory and idle time are tested
  // for being numbers, not for being truthy, so a value of 0 is still shown.
  const { data, nextCursor, isLoading, loadMore } = reading
  return (
    <ViewFooter>
      {model?.kind === 'string' && (
        <Segmented<StringView>
          ariaLabel="String view"
          variant="track"
          options={[
            { value: 'auto', label: 'Auto', title: 'Pretty-print JSON payloads' },
            { value: 'raw', label: isBinary ? 'Escaped' : 'Raw' },
            { value: 'hex', label: 'Hex' },
          ]}
          // Bytes can only be shown as escaped text.
          value={isBinary && stringView === 'auto' ? 'raw' : stringView}
          onChange={onStringView}
          className="-ml-2"
        />
      )}
      <span className="shrink-0 tabular-nums">{model && footerSummary(model)}</span>
      {nextCursor !== null && model?.kind === 'table' && (
        <Pill disabled={isLoading} onClick={() => void loadMore()}>
          {isLoading ? <Spinner /> : <Plus />} Load {PAGE} more
        </Pill>
      )}
      {data?.type === 'stream' && <StreamGroups data={data} />}
      <span className="flex-1" />
      {typeof data?.memoryBytes === 'number' && (
        <span title="MEMORY USAGE" className="shrink-0 tabular-nums @max-[420px]/key:hidden">
          {formatBytes(data.memoryBytes)} in memory
        </span>
      )}
      {typeof data?.idleSeconds === 'number' && (
        <span title="OBJECT IDLETIME" className="tabular-nums @max-[560px]/key:hidden">
          idle {formatSeconds(data.idleSeconds)}
        </span>
      )}
      {data?.encoding && (
        <span className="@max-[700px]/key:hidden">
          encoding <span className="font-mono">{data.encoding}</span>
        </span>
      )}
    </ViewFooter>
  )
}
