/*
 * Renders the constraints of a table, the existing ones first and then those staged for adding. It
 * keeps no state of its own: the staged edits come in as props, and a click hands stage a function
 * that turns the current edits into new ones. Dropping an existing constraint toggles its name in
 * a list, while removing a staged one cuts it out of its array. Without canEdit, neither the
 * action column nor the staged rows are rendered.
 */
import type { ConstraintSpec } from '../../store/structure/structure-parts'
import { Badge } from '../../ui/badge'
import type { CatalogConstraint } from '../read-structure'
import type { SectionProps } from './columns-section'
import { RowButton } from './row-button'
import { ActionCell, Cell, Row, Section, type HeadCell } from './structure-table'
import { toggledInList } from './toggled-in-list'

const head: readonly HeadCell[] = [
  { label: 'constraint_name', width: '32%' },
  { label: 'type', width: 120 },
  { label: 'definition' },
]

/**
 * These texts serve twice: as the badge of a row, and as the SQL keywords that describeConstraint
 * puts before a column list.
 */
const labels: Readonly<Record<CatalogConstraint['type'], string>> = {
  primary: 'PRIMARY KEY',
  foreign: 'FOREIGN KEY',
  unique: 'UNIQUE',
  check: 'CHECK',
  exclude: 'EXCLUDE',
}

export function ConstraintsSection({
  constraints,
  edits,
  canEdit,
  stage,
}: SectionProps & { constraints: readonly CatalogConstraint[] }) {
  const { droppedConstraints, addedConstraints } = edits
  return (
    <Section
      title="Constraints"
      head={canEdit ? [...head, { label: '', width: 32 }] : head}
      isEmpty={constraints.length + addedConstraints.length === 0}
    >
      {constraints.map(({ name, type, definition }) => {
        // A dropped constraint stays in view, struck through, so that the same button can take the
        // drop back.
        const isDropped = droppedConstraints.includes(name)
        return (
          <Row key={name} look={isDropped ? 'dropped' : 'plain'}>
            <Cell title={name} className={isDropped ? 'line-through' : undefined}>
              {name}
            </Cell>
            <Cell sans>
              <Badge>{labels[type]}</Badge>
            </Cell>
            <Cell title={definition}>{definition}</Cell>
            {canEdit && (
              <ActionCell>
                <RowButton
                  label={`${isDropped ? 'Keep' : 'Drop'} constraint ${name}`}
                  undo={isDropped}
                  onClick={() =>
                    stage((edits) => ({
                      ...edits,
                      droppedConstraints: toggledInList(edits.droppedConstraints, name),
                    }))
                  }
                />
              </ActionCell>
            )}
          </Row>
        )
      })}
      {canEdit &&
        addedConstraints.map((constraint, index) => {
          // A staged constraint may have no name, so its position serves as the key and tells the
          // button which entry to remove.
          const description = describeConstraint(constraint)
          return (
            <Row key={index} look="added">
              <Cell>{constraint.name ?? 'new'}</Cell>
              <Cell sans>
                <Badge>{labels[constraint.type]}</Badge>
              </Cell>
              <Cell title={description}>{description}</Cell>
              <ActionCell>
                <RowButton
                  label="Remove staged constraint"
                  onClick={() =>
                    stage((edits) => ({
                      ...edits,
                      addedConstraints: edits.addedConstraints.toSpliced(index, 1),
                    }))
                  }
                />
              </ActionCell>
            </Row>
          )
        })}
    </Section>
  )
}

function describeConstraint(constraint: ConstraintSpec): string {
  // A check has an expression instead of columns, so it has to return before the columns are read.
  if (constraint.type === 'check') return `CHECK (${constraint.expression})`
  // For example, a unique constraint on a and b becomes "UNIQUE (a, b)".
  const key = `${labels[constraint.type]} (${constraint.columns.join(', ')})`
  if (constraint.type !== 'foreign') return key
  const { refSchema, refTable, refColumns, onDelete, onUpdate } = constraint
  // NO ACTION is what SQL assumes without a clause, so it is left out. Each part brings its own
  // leading space, which is why they are joined with nothing between.
  const actions = [
    ...(onDelete && onDelete !== 'NO ACTION' ? [` ON DELETE ${onDelete}`] : []),
    ...(onUpdate && onUpdate !== 'NO ACTION' ? [` ON UPDATE ${onUpdate}`] : []),
  ]
  return `${key} REFERENCES ${refSchema}.${refTable} (${refColumns.join(', ')})${actions.join('')}`
}
