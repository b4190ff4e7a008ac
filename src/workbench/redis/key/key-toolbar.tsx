/*
 * Draws the header row of an open key: its name, type, database and size, the time it has left,
 * and the actions on it. It keeps no copy of the data: the reading and the model come in as props,
 * and a refresh calls the `load` of that reading. The delete button is there only while `canWrite`
 * holds, and the edit action also waits for data and a model. `Expiry` works out the time left
 * from the TTL of the reading and the moment it was loaded.
 */
import { Eye, KeyRound, RefreshCw, Timer, Trash2 } from 'lucide-react'
import type { RedisTtlMode } from '../../store/session/redis'
import { Badge } from '../../ui/badge'
import { cn } from '../../ui/cn'
import { IconButton } from '../../ui/icon-button'
import { useNow } from '../../ui/use-now'
import { ViewToolbar } from '../../ui/view-toolbar'
import { typeableKey } from '../key-label'
import { formatTtl } from '../time-texts'
import { EditAction } from './editors/edit-action'
import { TtlPopover } from './editors/ttl-popover'
import { KeyMenu } from './key-menu'
import { TYPE_LABEL, type KeyViewModel } from './key-model'
import { keySize } from './key-texts'
import type { ValueOp } from './use-careful-write'
import type { KeyReading } from './use-key-reading'

export interface KeyToolbarProps {
  keyName: string
  db: number
  reading: KeyReading
  /**
   * Null until the first page has been read; a refresh keeps the former model in place.
   */
  model: KeyViewModel | null
  masked: string | null // what presentation mode shows in place of the value
  canWrite: boolean
  onReveal: () => void
  onWrite: (change: ValueOp) => Promise<unknown>
  onSetTtl: (value: number, mode: RedisTtlMode) => Promise<unknown>
  onDelete: () => void
}

export function KeyToolbar({
  keyName,
  db,
  reading,
  model,
  masked,
  canWrite,
  onReveal,
  onWrite,
  onSetTtl,
  onDelete,
}: KeyToolbarProps) {
  const { data, isLoading, load } = reading
  const name = typeableKey(keyName)
  // Without a model this is null, and for a kind without a size it is undefined. The text below
  // tests for both, so that neither leaves a lone separator dot.
  const size = model && keySize(model)
  return (
    <ViewToolbar className="gap-1.5">
      <KeyRound className="text-fg-3" />
      <h2 title={name} className="min-w-0 truncate font-mono font-semibold select-text">
        {name}
      </h2>
      {data && (
        <Badge className="@max-[420px]/key:hidden">{data.typeName ?? TYPE_LABEL[data.type]}</Badge>
      )}
      <span className="shrink-0 text-12 text-fg-2 tabular-nums @max-[640px]/key:hidden">
        db{db}
        {size !== undefined && size !== null && ` · ${size}`}
      </span>
      <span className="flex-1" />
      <Expiry reading={reading} canWrite={canWrite} onSetTtl={onSetTtl} />
      {masked !== null && (
        <IconButton
          variant="plain"
          label="Reveal value for 10 seconds"
          title="Reveal for 10 seconds"
          onClick={onReveal}
        >
          <Eye />
        </IconButton>
      )}
      {canWrite && data && model && (
        <EditAction
          type={data.type}
          model={model}
          isMasked={masked !== null}
          keyName={keyName}
          onWrite={onWrite}
        />
      )}
      <KeyMenu
        keyName={keyName}
        db={db}
        data={data}
        model={model}
        masked={masked}
        canWrite={canWrite}
      />
      <IconButton
        variant="plain"
        label="Refresh key"
        title="Refresh"
        disabled={isLoading}
        onClick={() => void load()}
      >
        <RefreshCw className={cn(isLoading && 'animate-spin')} />
      </IconButton>
      {canWrite && (
        <IconButton
          variant="plain"
          label="Delete key"
          title="Delete key (UNLINK)"
          onClick={onDelete}
          className="text-danger-text"
        >
          <Trash2 />
        </IconButton>
      )}
    </ViewToolbar>
  )
}

/** Shows how long the key lives. It counts down by itself; the server is asked only when the key is read again. */
function Expiry({
  reading: { data, loadedAt },
  canWrite,
  onSetTtl,
}: Pick<KeyToolbarProps, 'reading' | 'canWrite' | 'onSetTtl'>) {
  // Null stands both for a key without expiry and for one that is not read yet; `text` tells them
  // apart by `data`.
  const ttlMs = data?.ttlMs ?? null
  const now = useNow(ttlMs === null ? null : 1_000)
  // The clamp matters when `now` is older than `loadedAt`: it keeps the remainder from exceeding
  // what the server said. With a TTL of 60,000 ms, 3,000 ms after loading gives 57,000; a `now`
  // 600 ms before loading gives 60,000, not 60,600.
  const remainingMs = ttlMs === null ? null : ttlMs - Math.max(0, now - loadedAt)
  const text = !data
    ? '…'
    : remainingMs === null
      ? 'No expiry'
      : remainingMs <= 0
        ? 'Expired'
        : `TTL ${formatTtl(remainingMs)}`
  // Type 'none' means that the key does not exist, so there is no expiry to set and the plain text
  // is shown instead.
  if (canWrite && data && data.type !== 'none') {
    return <TtlPopover text={text} remainingMs={remainingMs} onSet={onSetTtl} />
  }
  return (
    <span
      title={ttlMs === null ? undefined : 'Counts down live; refresh to re-read PTTL'}
      className="flex shrink-0 items-center gap-1.5 px-1 text-12 text-fg-2 tabular-nums"
    >
      <Timer /> {text}
    </span>
  )
}
