/*
 * Draws the menu behind the three dots, with the items for SQL files and for the look of the text.
 * What it shows comes from the stores, and a click only starts a command, so the menu keeps no
 * state of its own. A command that changes a store value redraws the labels and the check mark.
 */
import { Ellipsis } from 'lucide-react'
import { runCommand } from '../commands/run-command'
import { shortcut } from '../ui/shortcut'
import { openSqlFileInTab, saveActiveSqlTab } from '../commands/sql-file-commands'
import { useActiveTabSelect } from '../store/panes/use-active-tab'
import { useSession } from '../store/use-session'
import { useWorkbench } from '../store/use-workbench'
import { IconButton } from '../ui/icon-button'
import { MenuSeparator } from '../ui/menu'
import { MenuContent } from '../ui/menu-content'
import { MenuItem } from '../ui/menu-item'
import { Popover, PopoverTrigger } from '../ui/popover'

export function FileAndViewMenu() {
  // Without a tab, or with a tab that has no file name, this is undefined, and the save item reads
  // "Save to File…".
  const fileName = useActiveTabSelect((tab) => tab?.fileName)
  // Shown in the label of the larger font, so the number can follow each step while the menu stays
  // open.
  const fontSize = useSession((session) => session.settings.editorFontSize)
  const wordWrap = useWorkbench((view) => view.wordWrap)
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton variant="plain" label="File and view options">
          <Ellipsis />
        </IconButton>
      </PopoverTrigger>
      <MenuContent aria-label="File and view options" align="end">
        <MenuItem
          label="Open SQL File…"
          hint={shortcut('openFile')}
          onClick={() => void openSqlFileInTab()}
        />
        <MenuItem
          label={fileName ? `Save ${fileName}` : 'Save to File…'}
          hint={shortcut('commitEdits')}
          onClick={() => void saveActiveSqlTab()}
        />
        <MenuItem
          label="Save As…"
          hint={shortcut('saveFileAs')}
          onClick={() => void saveActiveSqlTab(true)}
        />
        <MenuSeparator />
        <MenuItem
          label="Word Wrap"
          hint={shortcut('wordWrap')}
          checked={wordWrap}
          onClick={() => runCommand('wordWrap')}
        />
        <MenuItem
          label={`Larger Font (${fontSize} px)`}
          hint={shortcut('fontBigger')}
          onClick={(event) => {
            event.preventDefault() // keeps the menu open for the next step in size
            runCommand('fontBigger')
          }}
        />
        <MenuItem
          label="Smaller Font"
          hint={shortcut('fontSmaller')}
          onClick={(event) => {
            // Here too the menu would otherwise close, and three steps down would mean opening it
            // three times.
            event.preventDefault()
            runCommand('fontSmaller')
          }}
        />
      </MenuContent>
    </Popover>
  )
}
