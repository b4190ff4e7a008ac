import { useState } from 'react'
import type { ConstraintSpec } from '../../store/structure/structure-parts'
import { Field } from '../../ui/field'
import { Input } from '../../ui/input'
import { constraintSql } from '../ddl/constraint-sql'
import { ChoiceField } from '../inputs/choice-field'
import { ColumnPicker } from './column-picker'
import { foreignKeyOf, NO_REFERENCE, ReferenceFields } from './reference-fields'
import { problemOf, StagingDialog, StagingForm, type StagingDialogProps } from './staging-dialog'

interface AddConstraintProps extends StagingDialogProps {
  hasPrimaryKey: boolean
  onAdd: (constraint: ConstraintSpec) => void
}

export function AddConstraintDialog(props: AddConstraintProps) {
  return (
    <StagingDialog title="Add constraint" {...props}>
      <ConstraintForm {...props} />
    </StagingDialog>
  )
}

function ConstraintForm({ columns: offered, hasPrimaryKey, onCancel, onAdd }: AddConstraintProps) {
  const [type, setType] = useState<ConstraintSpec['type']>(hasPrimaryKey ? 'unique' : 'primary')
  const [typedName, setName] = useState('')
  const [expression, setExpression] = useState('')
  const [columns, setColumns] = useState<readonly string[]>([])
  const [reference, setReference] = useState(NO_REFERENCE)
  const name = typedName.trim() ? { name: typedName.trim() } : {}

  function described(): ConstraintSpec {
    if (type === 'check') return { type, expression, ...name }
    if (type === 'foreign') return { ...foreignKeyOf(columns, reference), ...name }
    return { type, columns, ...name }
  }

  const constraint = described()
  const isIncomplete = constraint.type === 'foreign' && constraint.refColumns.includes('')
  const problem = isIncomplete
    ? 'Pick the referenced table and one column per local column'
    : problemOf(() => constraintSql(constraint))
  return (
    <StagingForm
      submitLabel="Stage constraint"
      problem={problem}
      showsProblem={type === 'check' ? expression.trim() !== '' : columns.length > 0}
      onSubmit={() => onAdd(constraint)}
      onCancel={onCancel}
    >
      <ChoiceField
        label="Type"
        ariaLabel="Constraint type"
        value={type}
        options={[
          { value: 'primary', label: 'Primary key', disabled: hasPrimaryKey },
          { value: 'unique', label: 'Unique' },
          { value: 'check', label: 'Check' },
          { value: 'foreign', label: 'Foreign key' },
        ]}
        onChange={setType}
      />
      <Field label="Name (optional)">
        {(control) => (
          <Input
            {...control}
            spellCheck={false}
            className="font-mono"
            value={typedName}
            onChange={({ target }) => setName(target.value)}
          />
        )}
      </Field>
      {type === 'check' ? (
        <Field label="Expression">
          {(control) => (
            <Input
              {...control}
              spellCheck={false}
              className="font-mono"
              placeholder="price >= 0"
              value={expression}
              onChange={({ target }) => setExpression(target.value)}
            />
          )}
        </Field>
      ) : (
        <ColumnPicker
          label={type === 'foreign' ? 'Local columns' : 'Columns'}
          columns={offered}
          value={columns}
          onChange={setColumns}
        />
      )}
      {type === 'foreign' && (
        <ReferenceFields columns={columns} reference={reference} onChange={setReference} />
      )}
    </StagingForm>
  )
}
