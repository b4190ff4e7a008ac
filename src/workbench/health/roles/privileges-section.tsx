/*
 * Loads the tables that match the schema and name filter for the selected role and shows them as a
 * grid with one checkbox column for each table privilege. The loaded rows and the staged changes
 * live in the editor; this component only remembers which request was answered last and derives
 * its loading, error and empty messages from that. A click goes to `togglePrivilege`, after which
 * the box shows the staged value in place of the loaded one. Nothing is granted or revoked from
 * here.
 */
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { errorText } from '../../../shared/errors/error-text'
import { useShownError } from '../../store/presentation/use-shown-error'
import { SchemaFilter } from '../../structure/inputs/schema-field'
import { Checkbox } from '../../ui/checkbox'
import { cn } from '../../ui/cn'
import { Input } from '../../ui/input'
import { useRowWindow } from '../../ui/use-row-window'
import { MOST_RELATIONS, readPrivileges } from './read-roles'
import { applicablePrivileges, privKey, TABLE_PRIVILEGES } from './role-statements'
import type { RolesEditor } from './use-roles-editor'

const LOAD_AFTER_MS = 200
/**
 * Must equal the `h-7` of the header and body rows, which is 28 px at the usual root font size.
 * The row window works from this number: at a scroll offset of 2800 px, 100 rows have passed.
 * Another height would let the drawn rows drift away from the scroll position.
 */
const ROW_PX = 28
const KIND_WORDS: Readonly<Record<string, string>> = { r: '', p: '', v: ' (view)', m: ' (matview)' }

/** The rights that the role itself was granted on each table. */
export function PrivilegesSection({ editor }: { editor: RolesEditor }) {
  const { role, work, changeView } = editor
  const shownError = useShownError()
  const { schema, tableFilter } = editor.view
  // The identity of this object stands for one request. It stays the same until the role, schema
  // or filter changes, so `===` is enough to tell whether an answer belongs to what is asked for
  // now. A new role object counts as a change even under the same name.
  const wanted = useMemo(() => ({ role, schema, tableFilter }), [role, schema, tableFilter])
  const [answer, setAnswer] = useState<{ to: typeof wanted; error?: string }>()
  // Lets the effect call the newest setter without listing it as a dependency, so that a new
  // function from the editor does not start another query.
  const setRelations = useEffectEvent(editor.setRelations)
  // Waits until the filter has been still for 200 ms. Someone who types three letters quickly
  // causes one query, not three.
  useEffect(() => {
    const { role, schema, tableFilter } = wanted
    if (!role) return
    let isWanted = true
    const timer = setTimeout(() => {
      readPrivileges(role.name, schema ?? '', tableFilter).then(
        (relations) => {
          // Answers may arrive out of order. One that belongs to an older filter or role must not
          // replace the rows of the current one.
          if (!isWanted) return
          setRelations(relations)
          setAnswer({ to: wanted })
        },
        (error: unknown) => isWanted && setAnswer({ to: wanted, error: errorText(error) }),
      )
    }, LOAD_AFTER_MS)
    // Covers both stages of a request: a timer that has not fired is cleared, and a query already
    // on its way runs on but its answer is ignored.
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [wanted])

  const { relations } = work
  // Derived, not stored, so loading begins in the very render in which the filter changes. It also
  // holds before the first answer, when `answer` is undefined, and it hides the error of an
  // earlier request.
  const isLoading = answer?.to !== wanted
  const error = isLoading ? undefined : answer.error
  return (
    <div className="flex h-full flex-col gap-2.5">
      <div className="flex gap-2">
        <SchemaFilter
          value={schema}
          onChange={(schema) => changeView({ schema })}
          className="w-44 shrink-0"
        />
        <Input
          aria-label="Table name contains"
          placeholder="Table name contains"
          value={tableFilter}
          onChange={({ target }) => changeView({ tableFilter: target.value })}
        />
      </div>
      <PrivilegesTable key={`${schema}\0${tableFilter}`} editor={editor} />
      <p role="status" className="text-12 text-fg-2">
        {isLoading && 'Loading…'}
        {error !== undefined && <span className="text-danger-text">{shownError(error)}</span>}
        {!isLoading && error === undefined && relations.length === 0 && 'No tables match.'}
        {relations.length >= MOST_RELATIONS &&
          `Showing the first ${MOST_RELATIONS} tables. Narrow the filter to see others. Direct grants only.`}
      </p>
    </div>
  )
}

/** Only the rows in sight are in the page: there may be ten thousand boxes. */
function PrivilegesTable({ editor }: { editor: RolesEditor }) {
  const { work, isLocked, togglePrivilege } = editor
  const { relations, staged } = work
  const area = useRef<HTMLDivElement>(null)
  const rows = useRowWindow(area, relations.length, { rowHeightPx: ROW_PX, headerPx: ROW_PX })
  return (
    <div ref={area} className="min-h-0 flex-1 overflow-y-auto">
      <table className="w-full table-fixed border-separate border-spacing-0">
        <thead className="sticky top-0 z-1 bg-raised">
          <tr className="h-7 text-left text-12 text-fg-2">
            <th className="border-b border-line px-2 font-semibold">Table</th>
            {TABLE_PRIVILEGES.map((name) => (
              <th
                key={name}
                aria-label={name}
                title={name}
                className="w-11 border-b border-line text-center font-semibold"
              >
                {name.slice(0, 3)}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          <tr style={{ height: rows.topPadPx }} />
          {relations.slice(rows.start, rows.end).map((relation) => {
            // Looked up by schema and table, not by position, so a change staged under another
            // filter shows again when its row comes back.
            const changes = staged.get(privKey(relation))?.changes
            // A right that does not exist for this kind of relation gets an empty cell. A view,
            // for example, has no boxes for TRUNCATE and REFERENCES.
            const offered = applicablePrivileges(relation.kind)
            const name = `${relation.schema}.${relation.table}`
            return (
              <tr key={privKey(relation)} className={cn('h-7', changes && 'bg-(--cell-edit)')}>
                <td
                  title={name}
                  className="truncate border-b border-line-soft px-2 font-mono text-12"
                >
                  {name}
                  <span className="text-fg-2">{KIND_WORDS[relation.kind] ?? ' (foreign)'}</span>
                </td>
                {TABLE_PRIVILEGES.map((privilege) => (
                  <td
                    key={privilege}
                    className="border-b border-line-soft text-center align-middle"
                  >
                    {offered.includes(privilege) && (
                      <Checkbox
                        className="mx-auto block"
                        aria-label={`${privilege} on ${name}`}
                        checked={changes?.get(privilege) ?? relation.privileges.includes(privilege)}
                        disabled={isLocked}
                        onCheckedChange={(isOn) =>
                          togglePrivilege(relation, privilege, isOn === true)
                        }
                      />
                    )}
                  </td>
                ))}
              </tr>
            )
          })}
          <tr style={{ height: rows.bottomPadPx }} />
        </tbody>
      </table>
    </div>
  )
}
