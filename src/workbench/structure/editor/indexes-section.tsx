/*
 * Renders the indexes of a table, with the staged new ones after those that exist. The staged
 * edits decide how a row looks, and each button passes stage a function that derives the next
 * edits from the current ones. An index that belongs to a constraint cannot be dropped here: its
 * row follows the constraint's staged drop and shows a note in place of the button.
 */
import { Badge } from '../../ui/badge'
import type { CatalogIndex } from '../read-structure'
import type { SectionProps } from './columns-section'
import { RowButton } from './row-button'
import { ActionCell, Cell, Row, Section, type HeadCell } from './structure-table'
import { toggledInList } from './toggled-in-list'

/**
 * The action column is not listed here, because it is appended only when editing is allowed. A row
 * must have its cells in this order.
 */
const head: readonly HeadCell[] = [
  { label: 'index_name', width: '32%' },
  { label: 'algorithm', width: 84 },
  { label: 'is_unique', width: 84 },
  { label: 'columns' },
  { label: 'condition' },
]

export function IndexesSection({
  indexes,
  edits,
  canEdit,
  stage,
}: SectionProps & { indexes: readonly CatalogIndex[] }) {
  // Staged indexes are told apart by position, since their name is optional. Removing one copies
  // the array without that entry, and the current edits stay unchanged.
  const { addedIndexes } = edits
  return (
    <Section
      title="Indexes"
      head={canEdit ? [...head, { label: '', width: 88 }] : head}
      isEmpty={indexes.length + addedIndexes.length === 0}
    >
      {indexes.map((index) => (
        <IndexRow key={index.name} index={index} edits={edits} canEdit={canEdit} stage={stage} />
      ))}
      {canEdit &&
        addedIndexes.map((index, position) => (
          <Row key={position} look="added">
            <Cell>{index.name ?? 'new'}</Cell>
            <Cell>{index.method ?? 'btree'}</Cell>
            <Cell>{index.unique ? 'TRUE' : 'FALSE'}</Cell>
            <Cell>{index.columns.join(', ')}</Cell>
            <Cell>
              {index.where ?? '—'}
              {index.concurrently && ' · concurrently'}
            </Cell>
            <ActionCell>
              <RowButton
                label="Remove staged index"
                onClick={() =>
                  stage((edits) => ({
                    ...edits,
                    addedIndexes: edits.addedIndexes.toSpliced(position, 1),
                  }))
                }
              />
            </ActionCell>
          </Row>
        ))}
    </Section>
  )
}

/**
 * Draws one existing index. Hovering over the row shows its full definition, which the separate
 * cells only give in parts.
 */
function IndexRow({ index, edits, canEdit, stage }: SectionProps & { index: CatalogIndex }) {
  const { name, definition, method, unique, valid, columns, condition, ofConstraint } = index
  // The index of a constraint has its name, and goes with it.
  const dropped = ofConstraint ? edits.droppedConstraints : edits.droppedIndexes
  // For an index of a constraint this looks in droppedConstraints, so staging the drop of
  // constraint users_email_key also strikes through the index users_email_key.
  const isDropped = dropped.includes(name)
  return (
    <Row look={isDropped ? 'dropped' : 'plain'} title={definition}>
      <Cell>
        <span className="flex items-center gap-1.5">
          <span className={`truncate ${isDropped ? 'line-through' : ''}`}>{name}</span>
          {!valid && (
            <Badge tone="warn" title="Its build failed, so it is never used. Drop it.">
              invalid
            </Badge>
          )}
        </span>
      </Cell>
      <Cell>{method}</Cell>
      <Cell>{unique ? 'TRUE' : 'FALSE'}</Cell>
      <Cell>{columns.join(', ')}</Cell>
      <Cell>{condition ?? '—'}</Cell>
      {canEdit &&
        (ofConstraint ? (
          <ActionCell title="Drop the constraint of the same name instead">
            <span className="block text-center text-12/6 text-fg-2">constraint</span>
          </ActionCell>
        ) : (
          <ActionCell>
            <RowButton
              label={`${isDropped ? 'Keep' : 'Drop'} index ${name}`}
              undo={isDropped}
              onClick={() =>
                stage((edits) => ({
                  ...edits,
                  droppedIndexes: toggledInList(edits.droppedIndexes, name),
                }))
              }
            />
          </ActionCell>
        ))}
    </Row>
  )
}
