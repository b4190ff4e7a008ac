import { Sparkles, TextAlignStart } from 'lucide-react'
import { runCommand } from '../commands/run-command'
import { shortcut } from '../ui/shortcut'
import { SafeRunButton } from './safe-run-button'
import { useSession } from '../store/use-session'
import { IconButton } from '../ui/icon-button'
import { Strip } from '../ui/strip'
import { FileAndViewMenu } from './file-and-view-menu'
import { RowLimitMenu } from './row-limit-menu'
import { CancelButton, RunButton } from './run-button'
import { VariablesButton } from './variables-button'

/** The buttons below an editor's text: what runs it on the left, what shapes it on the right. */
export function EditorActionBar() {
  return (
    <Strip
      role="toolbar"
      aria-label="Editor"
      // In a narrow pane words give way to icons. Where not even these fit, a second line begins.
      className="@container/actions h-auto min-h-9 flex-wrap bg-background py-1"
    >
      <RunButton />
      <SafeRunButton />
      <VariablesButton />
      <CancelButton />
      <div className="ml-auto flex items-center gap-1">
        <RowLimitMenu />
        <IconButton
          variant="plain"
          label={`Beautify SQL (${shortcut('formatSql')})`}
          onClick={() => void useSession.getState().formatActiveSql()}
        >
          <TextAlignStart />
        </IconButton>
        <IconButton
          variant="plain"
          label={`Ask AI about this SQL (${shortcut('askAi')})`}
          onClick={() => runCommand('askAi')}
        >
          <Sparkles />
        </IconButton>
        <FileAndViewMenu />
      </div>
    </Strip>
  )
}
