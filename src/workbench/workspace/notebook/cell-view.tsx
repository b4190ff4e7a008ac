/*
 * Draws one cell of the notebook: a header with its tools, then the editor or the rendered note,
 * then the outcome of the last run. Nothing of the cell is held here: edits, moves and runs go to
 * the store by the cell's id, and what is drawn comes from the `cell` prop. `CellView` is
 * memoised, so a cell can sit out its parent's renders as long as its props stay identical.
 */
import { ArrowDown, ArrowUp, Eye, Pencil, Play, Plus, Square, X } from 'lucide-react'
import { memo, useLayoutEffect, useRef, type ReactNode } from 'react'
import { NoticeList } from '../../results/notice-list'
import { useShownError } from '../../store/presentation/use-shown-error'
import type { StoredCell } from '../../store/notebook/notebook-draft'
import {
  isRunning,
  moveCell,
  removeCell,
  runCell,
  setCellText,
  setPreview,
  stopCell,
  type NotebookCell,
} from '../../store/workspace/use-notebook'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { Notice } from '../../ui/notice'
import { Spinner } from '../../ui/spinner'
import { CellEditor } from './cell-editor'
import { CellResult } from './cell-result'
import { MarkdownView } from './markdown-view'

export interface CellViewProps {
  cell: NotebookCell
  number: number // as the user counts, from 1
  /**
   * The last cell cannot move down, and it has no "Add below" footer, since the dialog puts its
   * own add buttons under the list.
   */
  isLast: boolean
  isNew: boolean // takes the focus
  /**
   * Takes the cell's id as an argument, so that one function can serve the whole list. A closure
   * made for each cell would be new at each render and defeat the memo.
   */
  onAdd: (kind: StoredCell['kind'], belowId: string) => void
}

/**
 * Used for the header, the editor's label and the add buttons, so the three agree.
 */
const kindWords = { sql: 'SQL', md: 'Markdown' }

export const CellView = memo(function CellView(props: CellViewProps) {
  const { cell, number, isLast, isNew, onAdd } = props
  const { id, kind, content, preview, run } = cell
  // Only a note can be read; a SQL cell keeps its editor whatever `preview` says. The toggle is
  // disabled for a blank note only while it is being edited, so a blank note in preview can still
  // be opened again.
  const isReading = kind === 'md' && preview
  const shown = useShownError()
  const section = useRef<HTMLElement>(null)
  // This element is drawn even before the first run, so the effect below finds it as soon as there
  // is something to show.
  const outcome = useRef<HTMLDivElement>(null)
  // Runs before the browser paints, so a new cell is not first seen out of place. With `nearest`,
  // a cell that is in sight already does not move.
  useLayoutEffect(() => {
    if (isNew) section.current?.scrollIntoView({ block: 'nearest' })
  }, [isNew])
  useLayoutEffect(() => {
    // Scrolls to the outcome when the cell was run with its keys: it may lie below the window.
    const isActive = section.current?.contains(document.activeElement)
    // The effect depends on `run` alone: moving the focus into a cell that finished earlier does
    // not scroll it. A run that ends while the user works in another cell leaves the view where it
    // is.
    if (run.state === 'done' && isActive) outcome.current?.scrollIntoView({ block: 'nearest' })
  }, [run])
  return (
    <section
      ref={section}
      aria-label={`Cell ${number}`}
      // Lets the browser skip cells that are out of sight. It would otherwise lay out the many layers of
      // their results again at each key. The margin keeps the focus ring whole.
      className="group/cell [contain-intrinsic-size:auto_140px] [content-visibility:auto] [overflow-clip-margin:4px]"
    >
      <header className="flex h-7 items-center gap-1">
        <p className="text-11 text-fg-3 tabular-nums">
          <span className="font-medium">{kindWords[kind]}</span> Cell {number}
        </p>
        {/* Away from the other buttons: a press that was meant for "Stop" must hit none of them. */}
        <div className="flex flex-1 items-center gap-1">
          {isRunning(cell) && <StopButton cell={cell} />}
        </div>
        <Tools>
          <IconButton
            label="Move up"
            variant="plain"
            disabled={number === 1}
            onClick={() => moveCell(id, -1)}
          >
            <ArrowUp />
          </IconButton>
          <IconButton
            label="Move down"
            variant="plain"
            disabled={isLast}
            onClick={() => moveCell(id, 1)}
          >
            <ArrowDown />
          </IconButton>
          <IconButton
            label="Remove cell"
            variant="plain"
            // The second click of a double click would remove the next cell, which comes to lie here.
            onClick={({ detail }) => detail < 2 && removeCell(id)}
          >
            <X />
          </IconButton>
          {kind === 'md' && (
            <Button
              type="button"
              variant="ghost"
              size="xs"
              disabled={!preview && content.trim() === ''}
              title={preview ? 'Edit this note' : 'Preview the rendered note'}
              onClick={() => setPreview(id, !preview)}
            >
              {preview ? <Pencil /> : <Eye />}
              {preview ? 'Edit' : 'Preview'}
            </Button>
          )}
        </Tools>
        {kind === 'sql' && <RunButton cell={cell} />}
      </header>

      {isReading ? (
        <MarkdownView source={content} className="px-2.5 py-0.5" />
      ) : (
        <CellEditor
          label={`Cell ${number} (${kindWords[kind]})`}
          kind={kind}
          text={content}
          autoFocus={isNew}
          onChange={(text) => setCellText(id, text)}
          {...(kind === 'sql' && { onRun: () => void runCell(id) })}
        />
      )}

      <div ref={outcome}>
        {run.state === 'done' && run.error !== null && (
          <Notice tone="danger" className="mt-2 font-mono whitespace-pre-wrap">
            {shown(run.error)}
          </Notice>
        )}
        {run.state === 'done' && run.result && (
          <CellResult result={run.result} resultCount={run.resultCount} sql={content} />
        )}
        {run.state === 'done' && run.notices && run.notices.length > 0 && (
          <div className="max-h-48 overflow-y-auto px-2.5 pt-1 select-text">
            <NoticeList notices={run.notices} />
          </div>
        )}
      </div>

      {!isLast && (
        <footer className="flex h-6 items-center justify-center">
          <Tools>
            <span className="text-11 text-fg-3">Add below</span>
            <AddButtons onAdd={(added) => onAdd(added, id)} />
          </Tools>
        </footer>
      )}
    </section>
  )
})

/** The buttons of a cell, visible while the pointer or the keyboard is in it. They always keep their space. */
function Tools({ children }: { children: ReactNode }) {
  // Hidden by opacity alone, which leaves the buttons in the tab order. Focus on one of them then
  // makes the group visible; with `display: none` the keyboard could never reach them.
  return (
    <div className="flex items-center gap-0.5 opacity-0 group-hover/cell:opacity-100 has-focus-visible:opacity-100">
      {children}
    </div>
  )
}

export function AddButtons({ onAdd }: { onAdd: (kind: StoredCell['kind']) => void }) {
  // Without `as const` the kinds would widen to plain strings, which neither `onAdd` nor
  // `kindWords` accepts.
  return (['md', 'sql'] as const).map((kind) => (
    <Button key={kind} type="button" variant="ghost" size="xs" onClick={() => onAdd(kind)}>
      <Plus /> {kindWords[kind]}
    </Button>
  ))
}

/**
 * Drawn only while `isRunning` holds for the cell. Once the state is `stopping` the button is
 * disabled, so a stop is not asked for twice, and the status role lets a screen reader announce
 * the new wording.
 */
function StopButton({ cell: { id, run } }: { cell: NotebookCell }) {
  return (
    <>
      <span role="status" className="flex items-center gap-1.5 px-1 text-12 text-fg-2">
        <Spinner /> {run.state === 'stopping' ? 'Stopping…' : 'Running…'}
      </span>
      <Button
        type="button"
        size="xs"
        disabled={run.state === 'stopping'}
        onClick={() => void stopCell(id)}
      >
        <Square /> Stop
      </Button>
    </>
  )
}

/**
 * Stays in its place during a run, disabled, while "Stop" appears elsewhere in the header. A text
 * of nothing but blanks cannot be run from here. The promise of `runCell` is dropped, because the
 * outcome is read from `cell.run`.
 */
function RunButton({ cell }: { cell: NotebookCell }) {
  const { id, content } = cell
  return (
    <Button
      type="button"
      size="xs"
      data-runs="after-key"
      title="Run cell"
      disabled={content.trim() === '' || isRunning(cell)}
      onClick={() => void runCell(id)}
    >
      <Play className="text-accent" /> Run
    </Button>
  )
}
