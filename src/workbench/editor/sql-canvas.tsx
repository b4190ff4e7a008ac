import { memo, useContext, useState } from 'react'
import { runCommand } from '../commands/run-command'
import { useShownError } from '../store/presentation/use-shown-error'
import { PaneTabContext } from '../store/panes/pane-tab-context'
import { useActiveTabSelect } from '../store/panes/use-active-tab'
import { useSession } from '../store/use-session'
import { useWorkbench } from '../store/use-workbench'
import { cn } from '../ui/cn'
import { EditorActionBar } from './editor-action-bar'
import { EditorMenu } from './editor-menu'
import { SqlCodeEditor } from './sql-code-editor'

export interface SqlCanvasProps {
  expanded: boolean // there are no results below, so the editor takes the whole height
  leavesRoomFor?: keyof typeof mostHeight
}

// Leaves room below the editor in a low window: for some rows and the handle that resizes the editor, or for
// the rows between the figures and the buttons of a review.
const mostHeight = {
  rows: 'max-h-[calc(100%-200px)]',
  review: 'max-h-[max(152px,100%-640px)] low:max-h-25',
}

/** The editor of a SQL tab, with its buttons below the text. */
export const SqlCanvas = memo(function SqlCanvas({
  expanded,
  leavesRoomFor = 'rows',
}: SqlCanvasProps) {
  const height = useSession((session) => session.settings.editorHeightPx)
  const [menu, setMenu] = useState<MenuPlace | null>(null)
  return (
    <section
      aria-label="SQL editor"
      className={cn(
        'flex min-h-0 flex-col bg-background',
        expanded ? 'flex-1' : ['shrink-0', mostHeight[leavesRoomFor]],
      )}
      style={expanded ? undefined : { height }}
    >
      <div className="min-h-0 flex-1">
        <TabText onContextMenu={setMenu} />
      </div>
      <EditorActionBar />
      <EditorMenu at={menu} onClose={() => setMenu(null)} />
    </section>
  )
})

interface MenuPlace {
  readonly x: number
  readonly y: number
}

/** The text of the tab. Only this part renders again at each key. */
function TabText({ onContextMenu }: { onContextMenu: (at: MenuPlace) => void }) {
  const isInPane = useContext(PaneTabContext) !== null
  const focusNonce = useWorkbench((view) => view.editorFocusNonce)
  const tab = useActiveTabSelect((tab) => ({
    id: tab?.id ?? '',
    sql: tab?.sql ?? '',
    // A cancelled statement is no mistake in the text.
    errorRange: tab?.queryLifecycle.phase === 'cancelled' ? null : (tab?.queryErrorRange ?? null),
    errorMessage: tab?.queryError ?? null,
    runningRange: tab?.queryRunningRange ?? null,
  }))
  const isActive = useSession((session) => session.activeTabId === tab.id)
  const shown = useShownError()
  const { runQuery, setSql, formatActiveSql } = useSession.getState()
  const { setCaret, setEditorCursor } = useWorkbench.getState()

  return (
    <SqlCodeEditor
      tabId={tab.id}
      value={tab.sql}
      onChange={(sql) => setSql(sql, tab.id)}
      errorRange={tab.errorRange}
      errorMessage={shown(tab.errorMessage)}
      runningRange={tab.runningRange}
      checksMigration
      onRun={() => void runQuery()}
      onRunAll={() => void runQuery({ all: true })}
      onFormat={() => void formatActiveSql()}
      onAskAi={() => runCommand('askAi')}
      onContextMenu={onContextMenu}
      onCaret={(caret) => setCaret(tab.id, caret)}
      onCursor={setEditorCursor}
      focusNonce={isActive || !isInPane ? focusNonce : 0}
    />
  )
}
