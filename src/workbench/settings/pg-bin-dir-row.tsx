/*
 * Edits the folder of the PostgreSQL programs and lists what was found there. The text being typed
 * is separate from the stored folder: Enter, leaving the field or picking a folder stores it. The
 * lookup follows the stored value alone, so it doesn't run on each keystroke.
 */
import { useEffect, useState } from 'react'
import type { ToolInfo } from '../../shared/admin/admin-jobs'
import { ipc } from '../base/ipc'
import { Button } from '../ui/button'
import { Field } from '../ui/field'
import { Input } from '../ui/input'
import { useSetting } from './use-setting'

/** Where the PostgreSQL programs lie, and which of them are there. */
export function PgBinDirRow() {
  const { value: stored, change, error } = useSetting('pgBinDir')
  const [text, setText] = useState(stored)
  const [seen, setSeen] = useState(stored)
  // When the stored folder changes, the field takes it over during render. This also shows the
  // trimmed form after a commit: " /opt/pg " is stored as "/opt/pg" and then appears without the
  // spaces.
  if (stored !== seen) {
    setSeen(stored)
    setText(stored)
  }
  const tools = useTools(stored)

  function commit(folder: string): void {
    // Enter and the later loss of focus both end up here, and the comparison skips a folder that
    // is already stored.
    if (folder.trim() !== stored) void change(folder.trim())
  }

  async function browse(): Promise<void> {
    const folder = await ipc.admin.pickPath({
      mode: 'directory',
      title: 'Folder with pg_dump, pg_restore and psql',
      ...(text !== '' && { defaultPath: text }),
    })
    // Null means that no folder was picked, so text and setting stay as they are.
    if (folder === null) return
    setText(folder)
    // Passes the folder along because text still holds the old value in this call, even after
    // setText.
    commit(folder)
  }

  return (
    <Field
      layout="row"
      label="PostgreSQL tools"
      hint="Folder with pg_dump, pg_restore and psql for backup and restore. Leave empty to use PATH."
      error={error}
    >
      {(control) => (
        <div className="flex w-full flex-col gap-2">
          <div className="flex items-center gap-2">
            <Input
              {...control}
              value={text}
              placeholder="Use PATH"
              spellCheck={false}
              className="font-mono"
              onChange={({ target }) => setText(target.value)}
              onBlur={() => commit(text)}
              onKeyDown={({ key, nativeEvent }) => {
                // While an input method is composing, Enter confirms the characters and must not
                // store the folder.
                if (key === 'Enter' && !nativeEvent.isComposing) commit(text)
              }}
            />
            <Button type="button" onClick={() => void browse()}>
              Browse…
            </Button>
          </div>
          {tools.length > 0 && (
            <ul className="text-12/4.5">
              {tools.map(({ tool, path, version }) => (
                <li key={tool} className="truncate" title={path ?? undefined}>
                  {tool}: {version ?? path ?? <span className="text-fg-2">not found</span>}
                </li>
              ))}
            </ul>
          )}
        </div>
      )}
    </Field>
  )
}

/** Returns the programs in the stored folder, never those in a folder that is still being typed. */
function useTools(folder: string): readonly ToolInfo[] {
  // The tools are kept with the folder they belong to, so that a result can be matched against the
  // current one.
  const [found, setFound] = useState<{ folder: string; tools: readonly ToolInfo[] }>()
  useEffect(() => {
    let isWanted = true
    const show = (tools: readonly ToolInfo[]) => isWanted && setFound({ folder, tools })
    // An empty folder is sent as undefined, which stands for no folder of its own. A failed lookup
    // counts as an empty list, which hides the list in the row.
    ipc.admin.tools(folder || undefined).then(show, () => show([]))
    return () => {
      // Keeps a slow answer for an earlier folder from replacing that of the current one.
      isWanted = false
    }
  }, [folder])
  // Until the lookup for a new folder is done, the result still belongs to the old one and is held
  // back.
  return found?.folder === folder ? found.tools : []
}
