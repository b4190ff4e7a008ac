import { Lock, Plus, X } from 'lucide-react'
import { Badge } from '../../../ui/badge'
import { Button } from '../../../ui/button'
import { Checkbox } from '../../../ui/checkbox'
import { cn } from '../../../ui/cn'
import { FieldError } from '../../../ui/field-error'
import { Input } from '../../../ui/input'
import { ChoiceLabel } from '../../../ui/label'
import { Pill } from '../../../ui/pill'
import { SectionHeading } from '../../../ui/section-heading'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../ui/select'
import { FIELD_TYPES, type FieldSpec } from './index-spec'
import { fieldNameErrors } from './name-errors'

export interface FieldRowsProps {
  fields: readonly FieldSpec[]
  onChange: (fields: readonly FieldSpec[]) => void
}

export function FieldRows({ fields, onChange }: FieldRowsProps) {
  const errors = fieldNameErrors(fields.map(({ name }) => name))
  const add = () => onChange([...fields, { name: '', type: 'keyword', hasKeyword: false }])
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-5 pt-1">
      <SectionHeading
        action={
          <Pill onClick={add}>
            <Plus /> Add field
          </Pill>
        }
      >
        Mapping fields
      </SectionHeading>
      {fields.length === 0 && (
        <p className="py-6 text-center text-12 text-fg-2">
          No fields yet — OpenSearch will pick types from your first document, or click “Add field”
          to declare the mapping up front.
        </p>
      )}
      <ul className="flex flex-col gap-1 py-2">
        {fields.map((field, position) => (
          <li key={position}>
            <FieldRow
              field={field}
              error={errors[position]}
              onChange={(change) => onChange(fields.with(position, { ...field, ...change }))}
              onRemove={() => onChange(fields.toSpliced(position, 1))}
            />
          </li>
        ))}
      </ul>
    </div>
  )
}

interface FieldRowProps {
  field: FieldSpec
  error: string | undefined
  onChange: (change: Partial<FieldSpec>) => void
  onRemove: () => void
}

function FieldRow({ field, error, onChange, onRemove }: FieldRowProps) {
  const { name, type, hasKeyword, definition } = field
  const isLocked = definition !== undefined
  const isText = type === 'text'
  return (
    <div className={cn('-mx-2 rounded-sm px-2 py-1', isLocked && 'bg-control')}>
      <div className="flex items-center gap-2">
        {isLocked && <Lock className="text-fg-3" />}
        <Input
          autoFocus={name === ''} // a row that has just been added
          value={name}
          onChange={({ target }) => onChange({ name: target.value })}
          placeholder="field_name"
          aria-label="Field name"
          aria-invalid={error !== undefined}
          autoComplete="off"
          spellCheck={false}
          disabled={isLocked}
          className="flex-1 font-mono"
        />
        <Select value={type} onValueChange={(type) => onChange({ type })} disabled={isLocked}>
          <SelectTrigger aria-label="Field type" className="w-34 font-mono">
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {FIELD_TYPES.map((offered) => (
              <SelectItem key={offered} value={offered} className="font-mono">
                {offered}
              </SelectItem>
            ))}
            {type === 'unknown' && (
              <SelectItem value="unknown" disabled>
                unknown
              </SelectItem>
            )}
          </SelectContent>
        </Select>
        <ChoiceLabel
          className="w-20 font-mono text-12"
          title={
            isText
              ? 'Add a `.keyword` sub-field for exact-match aggregations'
              : 'Only available for `text` fields'
          }
        >
          <Checkbox
            checked={hasKeyword && isText}
            onCheckedChange={(checked) => onChange({ hasKeyword: checked === true })}
            disabled={isLocked || !isText}
          />
          .keyword
        </ChoiceLabel>
        {isLocked && (
          <Badge title="This field uses options the form can't edit. Switch to JSON to modify.">
            advanced
          </Badge>
        )}
        <Button
          type="button"
          variant="ghost"
          size="icon-xs"
          aria-label="Remove field"
          title="Remove field"
          onClick={onRemove}
        >
          <X />
        </Button>
      </div>
      {error !== undefined && <FieldError className="pt-0.5 pl-2">{error}</FieldError>}
    </div>
  )
}
