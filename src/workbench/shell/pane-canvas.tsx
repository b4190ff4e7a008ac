import { EditorResizer } from '../editor/editor-resizer'
import { SqlCanvas } from '../editor/sql-canvas'
import { TabStrip } from '../editor/tab-strip/tab-strip'
import { VariablesBar } from '../editor/variables-bar'
import { ResultFooter } from '../results/result-footer'
import { ResultTabs } from '../results/result-tabs'
import { useActiveTabSelect } from '../store/use-active-tab'
import { useWorkbench } from '../store/use-workbench'
import { ResultBody } from './result-body'

/** One column of tabs: the strip, and below it what the chosen tab is made of. */
export function PaneCanvas() {
  const { kind, hasOutcome } = useActiveTabSelect((tab) => ({
    kind: tab?.kind,
    hasOutcome:
      tab !== undefined &&
      (tab.queryRunState === 'running' ||
        tab.queryResult !== null ||
        tab.queryResults.length > 0 ||
        tab.queryError !== null),
  }))
  const editorHidden = useWorkbench((view) => view.editorHidden)
  // An editor without results has nothing to make room for.
  const showsEditor = kind === 'sql' && (!editorHidden || !hasOutcome)
  const showsResults = kind === 'table' || (kind === 'sql' && hasOutcome)
  return (
    <>
      <TabStrip />
      {showsEditor && (
        <>
          <SqlCanvas expanded={!hasOutcome} />
          {hasOutcome && <EditorResizer />}
          <VariablesBar />
        </>
      )}
      {showsResults && (
        <>
          {kind === 'sql' && <ResultTabs />}
          <ResultBody />
          <ResultFooter />
        </>
      )}
    </>
  )
}
