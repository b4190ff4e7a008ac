import { FileCode, Table2, Trash2 } from 'lucide-react'
import { useRef, type MouseEvent } from 'react'
import type { SavedQuery } from '../../../shared/settings/saved-query'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { Dot } from '../../ui/dot'
import { InlineEdit } from '../../ui/inline-edit'
import { sidebarRowClass } from '../../ui/sidebar-row-class'
import { qualifiedTable } from './saved-sections'

export type RowState = 'rename' | 'folder' | 'deleting' | 'replacing' | undefined

export interface SavedRowProps {
  query: SavedQuery
  state: RowState
  isOpen: boolean // in the active tab
  onState: (state: RowState) => void
  onMenu: (event: MouseEvent) => void
}

export function SavedRow({ query, state, isOpen, onState, onMenu }: SavedRowProps) {
  const { id, name } = query
  const opener = useRef<HTMLButtonElement>(null)
  const { openSavedQuery, deleteSavedQuery, updateSavedQuery, updateSavedQueryFromTab } =
    useSession.getState()
  const icon = query.kind === 'table' ? <Table2 /> : <FileCode />

  if (state === 'rename' || state === 'folder') {
    const isRename = state === 'rename'
    return (
      <div className={cn(sidebarRowClass(true), 'pl-6.5')}>
        {icon}
        <InlineEdit
          label={isRename ? `Rename ${name}` : 'New folder name'}
          placeholder={isRename ? 'Query name…' : 'Folder name…'}
          defaultValue={isRename ? name : ''}
          className="flex-1"
          onEnd={(typed) => {
            onState(undefined)
            if (typed?.trim()) void updateSavedQuery(id, { [isRename ? 'name' : 'folder']: typed })
          }}
        />
      </div>
    )
  }

  function keep() {
    onState(undefined)
    opener.current?.focus()
  }

  function replace() {
    keep()
    void updateSavedQueryFromTab(id)
  }

  const isAsking = state !== undefined
  return (
    <div
      onContextMenu={onMenu}
      onKeyDown={({ key }) => isAsking && key === 'Escape' && keep()}
      className={cn(
        'group relative flex items-center gap-1',
        isAsking && 'rounded-sm bg-selection pr-1',
      )}
    >
      <button
        ref={opener}
        type="button"
        title={
          query.kind === 'table' ? `${name}\n${qualifiedTable(query)}` : `${name}\n\n${query.sql}`
        }
        onClick={({ detail: clicks }) => (clicks <= 1 || !isOpen) && openSavedQuery(id)}
        className={cn(sidebarRowClass(false), 'pl-6.5', !isAsking && 'pr-7')}
      >
        {icon}
        <span className="truncate">{name}</span>
        {isOpen && <Dot className="size-1.5" title="Open in the current tab" />}
      </button>
      {isAsking ? (
        <>
          <Button
            type="button"
            variant="destructive"
            size="xs"
            title={state === 'replacing' ? 'Replace it by the current tab' : undefined}
            onClick={state === 'replacing' ? replace : () => void deleteSavedQuery(id)}
          >
            {state === 'replacing' ? 'Replace' : 'Delete'}
          </Button>
          <Button type="button" size="xs" autoFocus onClick={keep}>
            Keep
          </Button>
        </>
      ) : (
        <Button
          type="button"
          variant="ghost"
          size="icon-xs"
          aria-label={`Delete ${name}`}
          title="Delete"
          className="absolute right-1 opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
          onClick={() => onState('deleting')}
        >
          <Trash2 />
        </Button>
      )}
    </div>
  )
}
