// The database file of SQLite and DuckDB.

import { FileSpreadsheet } from 'lucide-react'
import { pickAndOpenDataFiles } from '../store/data-files/use-data-files'
import { Button } from '../ui/button'
import { Input } from '../ui/input'
import { fieldLabel } from './field-label'
import { FormRow } from './form-row'
import { useFormView } from './form-view'
import { pickDuckdbFile, pickSqliteFile } from './pick-file'
import { changeForm } from './use-connection-editor'

/**
 * One row serves two engines with different rules: SQLite has to have a file, while DuckDB without
 * one works in memory. Hence the "In memory" button, which empties `file`, for DuckDB, and
 * "Create…" for SQLite.
 */
export function FileSection() {
  const { form } = useFormView()
  const isSqlite = form.engine === 'sqlite'
  // True just for SQLite with nothing chosen. The read-only field then acts as a button, for both
  // click and Enter; once a file is set, only "Open…" changes it.
  const needsFile = isSqlite && !form.file
  const openFile = () => void (isSqlite ? pickSqliteFile('open') : pickDuckdbFile())
  return (
    <>
      <FormRow
        id="conn-file"
        label={fieldLabel('database', form.engine)}
        hint={isSqlite ? undefined : form.file ? 'Only read, never changed.' : GOES_WITH_SESSION}
      >
        {(control) => (
          <>
            <Input
              {...control}
              readOnly
              value={form.file}
              title={form.file || undefined}
              placeholder={isSqlite ? 'None chosen' : 'In memory'}
              className="font-mono placeholder:font-sans"
              onClick={() => needsFile && openFile()}
              onKeyDown={(event) => {
                // Other keys, Tab among them, pass through untouched. For Enter the default is
                // prevented, since in an input it would submit a surrounding form instead of just
                // opening the picker.
                if (event.key !== 'Enter' || !needsFile) return
                event.preventDefault()
                openFile()
              }}
            />
            {!isSqlite && form.file && (
              <Button
                type="button"
                variant="ghost"
                size="sm"
                onClick={() => changeForm((to) => ({ ...to, file: '' }))}
              >
                In memory
              </Button>
            )}
            <Button type="button" size="sm" onClick={openFile}>
              Open…
            </Button>
            {isSqlite && (
              <Button type="button" size="sm" onClick={() => void pickSqliteFile('create')}>
                Create…
              </Button>
            )}
          </>
        )}
      </FormRow>
      {!isSqlite && <DataFilesRow />}
    </>
  )
}

/**
 * The hint for DuckDB without a file; with one, the row says that the file is only read.
 */
const GOES_WITH_SESSION = 'Tables that you create in memory are gone when you disconnect.'

/**
 * Rendered for DuckDB only. Its button starts the opening of data files directly and, unlike the
 * row above, changes nothing in the form.
 */
function DataFilesRow() {
  return (
    <FormRow
      id="conn-data-files"
      label="Data files"
      hint="CSV, Excel, Parquet or JSON: each file becomes a table."
    >
      {({ id }) => (
        <Button
          id={id}
          aria-label="Open data file…" // its own words, not those of the row
          type="button"
          size="sm"
          onClick={() => void pickAndOpenDataFiles()}
        >
          <FileSpreadsheet /> Open data file…
        </Button>
      )}
    </FormRow>
  )
}
