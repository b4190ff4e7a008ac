/*
 * Shows the settings of an index as a table of keys and values, and swaps the table for a JSON
 * editor when they are to be changed. The table is read with a GET on the same path that the
 * edited text is later sent to with a PUT. A successful write closes the editor and reads the
 * table again, while a failed one leaves the editor open with its text and puts the error above
 * it.
 */
import { Settings } from 'lucide-react'
import { useState } from 'react'
import { isRecord } from '../../../shared/is-record'
import { confirmOsWrite, useOsWriteAccess } from '../../store/opensearch/os-write-access'
import { DataTable } from '../../ui/data-table'
import { Pill } from '../../ui/pill'
import { Strip } from '../../ui/strip'
import { askCluster, wholeAnswer } from '../ask-cluster'
import { errMessage } from '../err-message'
import { ErrorLine } from '../error-line'
import { OsCodeEditor } from '../os-code-editor'
import { useReading } from '../../ui/use-reading'
import { flatSettings, KEY_VALUE_COLUMNS } from './key-values'

const EXAMPLE = `{
  "index": {
    "number_of_replicas": 1
  }
}
`

export function SettingsSection({ indexName }: { indexName: string }) {
  const { canWrite, reason } = useOsWriteAccess()
  const path = `/${encodeURIComponent(indexName)}/_settings`
  const { data, error, reload } = useReading(path, async () => {
    const { body } = await askCluster({ method: 'GET', path }, wholeAnswer)
    // The answer is keyed by the name of the index, as in { "logs-1": { "settings": {…} } }. The
    // first value is taken without looking up the name, since a request through an alias is
    // answered under the name of the index behind it.
    const index = isRecord(body) ? Object.values(body)[0] : undefined
    return flatSettings(isRecord(index) ? index.settings : undefined)
  })
  const [isEditing, setEditing] = useState(false)
  // Starts with an example and not with the current settings. Cancel leaves it alone, so the
  // editor opens again with the text last typed.
  const [text, setText] = useState(EXAMPLE)
  const [isApplying, setApplying] = useState(false)
  const [failure, setFailure] = useState<string | null>(null)

  async function apply() {
    // The editor's onRun leads here as well as the button, so disabling the button alone would not
    // stop a second run or one without write access.
    if (isApplying || !canWrite) return
    setApplying(true)
    setFailure(null)
    try {
      // Asked with isApplying already set: the editor is read-only meanwhile, so the text on the
      // screen stays the one that is sent.
      const confirmed = await confirmOsWrite({
        title: `Update settings of ${indexName}?`,
        description: 'Only dynamic settings can change on an open index.',
        confirmLabel: 'Apply settings',
      })
      // The editor stays open with its text, and the finally block makes it editable again.
      if (!confirmed) return
      await askCluster({ method: 'PUT', path, body: text })
      setEditing(false)
      await reload()
    } catch (cause) {
      setFailure(errMessage(cause))
    } finally {
      setApplying(false)
    }
  }

  return (
    <>
      <ErrorLine>{failure ?? error}</ErrorLine>
      {isEditing ? (
        <OsCodeEditor
          className="flex-1"
          language="json"
          fields={null}
          ariaLabel="Settings to apply"
          value={text}
          onChange={setText}
          readOnly={isApplying}
          onRun={() => void apply()}
        />
      ) : (
        <DataTable
          ariaLabel={`Settings of ${indexName}`}
          columns={KEY_VALUE_COLUMNS}
          rows={data ?? []}
          rowKey={({ key }) => key}
          empty={data ? 'No settings' : 'Loading…'}
        />
      )}
      <Strip footer className="justify-end">
        {isEditing ? (
          <>
            <Pill
              disabled={isApplying}
              onClick={() => {
                setEditing(false)
                // A failure left behind would go on hiding the error of the reading, since the
                // error line shows failure first.
                setFailure(null)
              }}
            >
              Cancel
            </Pill>
            <Pill
              disabled={isApplying || !canWrite}
              title={reason ?? undefined}
              onClick={() => void apply()}
            >
              {isApplying ? 'Applying…' : 'Apply settings'}
            </Pill>
          </>
        ) : (
          <Pill
            disabled={!canWrite}
            title={reason ?? 'Edit dynamic settings'}
            onClick={() => setEditing(true)}
          >
            <Settings /> Edit settings…
          </Pill>
        )}
      </Strip>
    </>
  )
}
