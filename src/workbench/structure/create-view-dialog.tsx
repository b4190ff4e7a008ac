/*
 * Lets the user write a query, wraps it in a CREATE VIEW statement and shows that SQL before it
 * runs. ViewForm holds the inputs, and viewSql derives the statement or a problem text from them
 * on each render. An empty statement is the one sign that nothing can be created yet: it turns off
 * the button and empties the preview.
 */
import { useState } from 'react'
import { errorText } from '../../shared/errors/error-text'
import { Checkbox } from '../ui/checkbox'
import { Field } from '../ui/field'
import { Input } from '../ui/input'
import { ChoiceLabel } from '../ui/label'
import { TextArea } from '../ui/text-area'
import { CreateDialog, CreateForm } from './create-dialog'
import { buildCreateView, type CreateViewSpec } from './ddl/create-view'
import { SchemaField } from './inputs/schema-field'
import { SqlPreview } from './inputs/sql-preview'
import type { StructureDialogProps } from './structure-dialog-props'
import { useCreation } from './use-creation'

export function CreateViewDialog({ open, ...form }: StructureDialogProps) {
  return (
    <CreateDialog
      open={open}
      title="Create view"
      description="The SQL below is exactly what runs."
      onClose={form.onClose}
    >
      <ViewForm {...form} />
    </CreateDialog>
  )
}

function ViewForm({ schema: initial, onClose }: Omit<StructureDialogProps, 'open'>) {
  const [schema, setSchema] = useState(initial)
  const [typedName, setName] = useState('')
  const [query, setQuery] = useState('SELECT ')
  // PostgreSQL has no OR REPLACE for materialized views, so this choice overrules the next one.
  const [materialized, setMaterialized] = useState(false)
  // The user's own choice, kept even while it cannot apply. Tick OR REPLACE, then Materialized:
  // the box shows empty and locked. Untick Materialized and the tick is back, because only the
  // derived orReplace had changed.
  const [replaces, setReplaces] = useState(false)
  const [isBlocked, setBlocked] = useState(false)
  const { isBusy, error, create, cancel } = useCreation(onClose)
  // Trimmed for the SQL only; the input goes on showing what was typed.
  const name = typedName.trim()
  const orReplace = replaces && !materialized
  // The statement carries no semicolon. The preview appends one, but only to a statement that is
  // not empty, as a lone semicolon would otherwise appear.
  const { sql, problem } = viewSql({ schema, name, query, materialized, orReplace })

  return (
    <CreateForm
      what="view"
      canCreate={sql !== '' && !isBlocked}
      isBusy={isBusy}
      error={error}
      onCreate={() => void create({ what: 'view', schema, name, statements: [sql] })}
      onCancel={cancel}
    >
      <div className="flex gap-3">
        <Field label="View name" className="flex-2">
          {(control) => (
            <Input
              {...control}
              spellCheck={false}
              autoComplete="off"
              className="font-mono"
              value={typedName}
              onChange={({ target }) => setName(target.value)}
            />
          )}
        </Field>
        <SchemaField initial={initial} value={schema} onChange={setSchema} />
      </div>
      <Field label="Query">
        {(control) => (
          <TextArea
            {...control}
            rows={8}
            value={query}
            onChange={({ target }) => setQuery(target.value)}
          />
        )}
      </Field>
      <div className="flex gap-4">
        <ChoiceLabel>
          <Checkbox
            checked={materialized}
            onCheckedChange={(checked) => setMaterialized(checked === true)}
          />
          Materialized
        </ChoiceLabel>
        <ChoiceLabel>
          <Checkbox
            checked={orReplace}
            disabled={materialized}
            onCheckedChange={(checked) => setReplaces(checked === true)}
          />
          OR REPLACE
        </ChoiceLabel>
      </div>
      <SqlPreview
        sql={sql && `${sql};`}
        error={problem}
        emptyText="Name the view to see the SQL."
        onBlockedChange={setBlocked}
      />
    </CreateForm>
  )
}

/**
 * Called while rendering, so a builder that throws must be caught here and turned into text.
 * Without a name there is neither SQL nor a problem, as the user has just not got that far.
 */
function viewSql(view: CreateViewSpec): { sql: string; problem: string | null } {
  if (view.name === '') return { sql: '', problem: null }
  try {
    return { sql: buildCreateView(view), problem: null }
  } catch (error) {
    return { sql: '', problem: errorText(error) }
  }
}
