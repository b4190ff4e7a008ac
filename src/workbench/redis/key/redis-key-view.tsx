// One key of a database: what it holds, how long it lives, and all that can be done with it.

import { useEffect, useMemo, useRef, useState } from 'react'
import { runCommand } from '../../commands/run-command'
import { useShownError } from '../../store/presentation/use-shown-error'
import { confirmRedisWrite, useRedisWriteGate } from '../../store/redis/redis-write-gate'
import { typedText } from '../../store/redis/typed-text'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { EmptyState } from '../../ui/empty-state'
import { focusWork, takeIdleFocus } from '../../ui/focus-work'
import { Loading } from '../../ui/loading'
import { Notice } from '../../ui/notice'
import { ActionDialog } from '../dialogs/action-dialog'
import { lastPart, typeableKey } from '../key-label'
import type { RedisTab } from '../redis-views'
import { isBinaryCell } from './cell-text'
import { ElementEditDialog } from './editors/element-edit-dialog'
import { FilterBar } from './filter-bar'
import { KeyBody } from './key-body'
import { KeyFooter } from './key-footer'
import { buildModel, type KeyRow } from './key-model'
import { KeyToolbar } from './key-toolbar'
import { RemoveDialog, type Removal } from './remove-dialog'
import type { StringView } from './string-body'
import { useCarefulWrite, type ValueOp } from './use-careful-write'
import { useInspectedKey, valueText } from './use-inspected-key'
import { useKeyMasking, VALUE_COLUMN, VALUE_ROW } from './use-key-masking'
import { useKeyReading, type KeyQuery } from './use-key-reading'

/**
 * Shows one key. Give this component another React `key` for each tab, database and Redis key, so that nothing of one
 * shows up in the next.
 */
export function RedisKeyView({ tab: { id, redisKey = '', redisDb = 0 } }: { tab: RedisTab }) {
  const db = redisDb
  const { canWrite, isLocked, prod, reason } = useRedisWriteGate()
  // The initializer runs once, when the view mounts, so the first reading already uses the filter
  // text held for this tab.
  const [query, setQuery] = useState<KeyQuery>(() => ({
    match: typedText(id).trim(),
    reverse: false,
  }))
  const reading = useKeyReading(redisKey, db, query)
  const shownText = useShownError()
  const { data, items, isLoading, error, loadedAt, load, dismissError } = reading
  // The memo keeps one model object for as long as the reading is the same. The effect in
  // `useInspectedKey` depends on that identity, and would publish its row again on each render
  // without it.
  const model = useMemo(() => data && buildModel(data, items, redisKey), [data, items, redisKey])
  // The index is stored with the reading it belongs to. After a refresh `loadedAt` differs and the
  // selection lapses without an effect to reset it, since the same index may then be another
  // element. `loadMore` appends rows and leaves `loadedAt` alone, so the selection survives it.
  const [selection, setSelection] = useState<{ loadedAt: number; index: number } | null>(null)
  const selected = selection?.loadedAt === loadedAt ? selection.index : null // until it is read anew
  const [stringView, setStringView] = useState<StringView>('auto')
  const [isDeleting, setDeleting] = useState(false)
  const [removal, setRemoval] = useState<Removal | null>(null)
  const [triedToEdit, setTriedToEdit] = useState(false)
  const [editedRow, setEditedRow] = useState<KeyRow | null>(null)
  useInspectedKey({ tabId: id, db, data, model, selected })
  const section = useRef<HTMLElement>(null)
  const isShown = model !== null
  // Runs when the first model appears, not on a refresh, because `load` keeps the former data
  // while it waits and the flag stays true.
  useEffect(() => {
    // The focus may have been lost with the tab of a deleted key.
    if (isShown) takeIdleFocus({ focus: () => focusWork(section.current) })
  }, [isShown])
  const masking = useKeyMasking(id, loadedAt)
  // Null means that nothing is hidden: either there is no single value, as in a table, or masking
  // returned the text unchanged. After a reveal `show` gives back the text itself, so this turns
  // null and the toolbar drops its reveal button.
  const masked = useMemo(() => {
    const text = model && valueText(model)
    if (text === null) return null
    const shown = masking.show(VALUE_ROW, VALUE_COLUMN, lastPart(redisKey), text)
    return shown === text ? null : shown
  }, [model, masking, redisKey])

  const writeCarefully = useCarefulWrite(db)
  // The key is read again only after the write went through. A conflict rejects first, so the
  // caller gets the error while the old reading stays. A second attempt then carries the same
  // former value, by which `useCarefulWrite` knows that the user was told.
  async function write(change: ValueOp): Promise<void> {
    await writeCarefully(change)
    await load()
  }

  // The button that calls this vanishes with its notice, so the focus is moved back into the
  // section. The command is a toggle; it unlocks because the button is offered only while
  // `isLocked` holds.
  function unlock() {
    runCommand('toggleEditMode')
    setTriedToEdit(false)
    focusWork(section.current)
  }

  // Given to the toolbar and to the element editor; null stands for no change and resolves without
  // asking. If the confirmation rejects, nothing is sent. `RemoveDialog` gets `write` itself, as
  // it has asked the user already.
  async function confirmAndWrite(change: ValueOp | null): Promise<void> {
    if (!change) return
    await confirmRedisWrite()
    await write(change)
  }

  // Goes through the session store and not through `writeCarefully`, since a new expiry replaces
  // no value that could be compared. The reading that follows brings a fresh `ttlMs` and
  // `loadedAt`, from which the toolbar counts down.
  async function setTtl(value: number, mode: 'expire' | 'pexpire' | 'expireat' | 'persist') {
    await confirmRedisWrite()
    await useSession.getState().setRedisTtl(redisKey, value, { db, mode })
    await load()
  }

  // A model stays on the screen while a refresh runs and after one fails, with the error above it.
  // The loading and empty states appear only without a model. If the first reading fails, the bare
  // `div` fills the space between the error and the footer.
  return (
    <section
      ref={section}
      aria-label={typeableKey(redisKey)}
      className="@container/key flex min-h-0 min-w-0 flex-1 flex-col bg-background"
    >
      <KeyToolbar
        keyName={redisKey}
        db={db}
        reading={reading}
        model={model}
        masked={masked}
        canWrite={canWrite}
        onReveal={() => masking.reveal(VALUE_ROW, VALUE_COLUMN)}
        onWrite={confirmAndWrite}
        onSetTtl={setTtl}
        onDelete={() => setDeleting(true)}
      />
      {error !== null && (
        <Notice tone="danger" dismissLabel="Dismiss error" onDismiss={dismissError} className="m-2">
          {shownText(error)}
        </Notice>
      )}
      {data && model?.kind === 'table' && (
        <FilterBar
          tabId={id}
          type={data.type}
          query={query}
          isSearching={isLoading}
          onChange={setQuery}
        />
      )}
      {model ? (
        <div
          className="contents"
          onDoubleClick={() => setTriedToEdit(!canWrite)}
          onKeyDown={({ key, target }) => {
            // Enter on the grid counts as an attempt to edit, like a double-click. The role is
            // checked because key presses bubble up from controls inside the body, where Enter
            // means something else.
            if (key === 'Enter' && (target as Element).role === 'grid') setTriedToEdit(!canWrite)
          }}
        >
          <KeyBody
            model={model}
            asked={query}
            isPartial={reading.nextCursor !== null}
            masked={masked}
            keyName={redisKey}
            masking={masking}
            canWrite={canWrite}
            selected={selected}
            stringView={stringView}
            onSelect={(index) => setSelection({ loadedAt, index })}
            onRemove={setRemoval}
            onEdit={setEditedRow}
          />
        </div>
      ) : isLoading ? (
        <Loading>Loading…</Loading>
      ) : error === null ? (
        <EmptyState title="No data" />
      ) : (
        <div className="flex-1" />
      )}
      {triedToEdit && reason !== null && (
        <Notice
          className="m-1.5"
          onDismiss={() => setTriedToEdit(false)}
          action={
            isLocked && (
              <Button type="button" size="xs" onClick={unlock}>
                Unlock
              </Button>
            )
          }
        >
          {/* Not selectable: a double-click beside the value would mark it too. */}
          {isLocked ? <span className="select-none">Editing is locked</span> : reason}
        </Notice>
      )}
      <KeyFooter
        reading={reading}
        model={model}
        stringView={stringView}
        isBinary={model?.kind === 'string' && isBinaryCell(model.cell)}
        onStringView={setStringView}
      />
      <ActionDialog
        open={isDeleting}
        onOpenChange={setDeleting}
        title="Delete key?"
        description={`UNLINK ${typeableKey(redisKey)} in db${db} — this cannot be undone.`}
        confirmLabel="Delete"
        typeToConfirm={prod ? typeableKey(redisKey) : null}
        onConfirm={() => useSession.getState().deleteRedisKey(redisKey, db)}
      />
      <RemoveDialog
        removal={removal}
        model={model}
        onConfirm={write}
        onClose={() => setRemoval(null)}
      />
      {editedRow && data && (
        <ElementEditDialog
          type={data.type}
          row={editedRow as readonly string[]}
          keyName={redisKey}
          onWrite={confirmAndWrite}
          onClose={() => setEditedRow(null)}
        />
      )}
      {reason !== null && <p className="sr-only">{reason}</p>}
    </section>
  )
}
