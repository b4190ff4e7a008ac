/*
 * Chooses the control for changing a Redis value and turns what that control submits into one
 * ValueOp for onWrite. The model's kind decides first: a string or a JSON document is edited as a
 * whole in a text dialog, while a table goes on to the switch on the value's type, which offers a
 * popover for adding elements. For a string, a document and a hash field, the text that was shown
 * travels along as `was`.
 */
import type { RedisValueType } from '../../../../shared/redis/records'
import { prettyJson } from '../../../../shared/json-text'
import type { KeyViewModel, TableModel } from '../key-model'
import { isEditableCell } from '../cell-text'
import type { ValueOp } from '../use-careful-write'
import { FieldsPopover } from './fields-popover'
import { ListPushPopover } from './list-push-popover'
import { EditPill, TextEditDialog } from './text-edit-dialog'

export interface EditActionProps {
  type: RedisValueType
  model: KeyViewModel
  isMasked: boolean // an audience must not read the value, so it must not open in an editor
  keyName: string
  onWrite: (change: ValueOp) => Promise<unknown>
}

/** The button that edits a value of this type, or adds an element to it; none for a value that cannot be shown. */
export function EditAction({ type, model, isMasked, keyName: key, onWrite }: EditActionProps) {
  if (model.kind === 'string') {
    // Past this test the cell serves both as the text to start from and as the stored one. Any
    // other cell gets a disabled button whose title tells why.
    return isEditableCell(model.cell) ? (
      <TextEditDialog
        title="Edit string"
        description="Saved with SET … KEEPTTL — the key keeps its current expiry."
        initial={model.cell}
        isMasked={isMasked}
        stored={model.cell}
        onSubmit={(value, was) => onWrite({ kind: 'setString', key, value, keepTtl: true, was })}
      />
    ) : (
      <EditPill title="Binary or truncated values cannot be edited as text" disabled />
    )
  }
  // The editor starts from the indented text, but `stored` stays as the model has it, since that
  // is what goes out as `was`. A text that prettyJson gives null for opens as it is.
  if (model.kind === 'json') {
    return (
      <TextEditDialog
        title="Edit JSON document"
        description="Saved with JSON.SET key $ — the document must be valid JSON."
        initial={prettyJson(model.text) ?? model.text}
        isMasked={isMasked}
        isJson
        stored={model.text}
        onSubmit={(value, was) => onWrite({ kind: 'jsonSet', key, path: '$', value, was })}
      />
    )
  }
  if (model.kind !== 'table') return null
  switch (type) {
    // HSET overwrites a field that exists, so the change carries what the rows show for that name:
    // with a row f, v, typing f sends 'v' as `was`, and a name that no row has sends null.
    case 'hash':
      return (
        <FieldsPopover
          label="Set field"
          title="Set field (HSET)"
          fields={['field', 'value']}
          onSubmit={([field = '', value = '']) =>
            onWrite({ kind: 'hashSet', key, field, value, was: seenOf(model, field) })
          }
        />
      )
    case 'list':
      return (
        <ListPushPopover
          onPush={(side, value) => onWrite({ kind: 'listPush', key, side, values: [value] })}
        />
      )
    case 'set':
      return (
        <FieldsPopover
          label="Add member"
          title="Add member (SADD)"
          fields={['member']}
          onSubmit={([member = '']) => onWrite({ kind: 'setAdd', key, members: [member] })}
        />
      )
    // Number('') and Number(' ') are 0, so a blank score must be refused before the number test;
    // '1e3' passes as 1000, 'Infinity' does not. The popover submits only while `problem` returns
    // undefined, which is why onSubmit converts without a test.
    case 'zset':
      return (
        <FieldsPopover
          label="Add member"
          title="Add member (ZADD)"
          fields={['member', 'score']}
          problem={([, score = '']) =>
            score.trim() === '' || !Number.isFinite(Number(score))
              ? 'Score must be a number'
              : undefined
          }
          onSubmit={([member = '', score]) =>
            onWrite({ kind: 'zsetAdd', key, member, score: Number(score), was: null })
          }
        />
      )
    // With * as its id, the server numbers the new entry. Each entry added here has a single pair
    // of field and value.
    case 'stream':
      return (
        <FieldsPopover
          label="Add entry"
          title="Add entry (XADD *)"
          fields={['field', 'value']}
          onSubmit={([field = '', value = '']) =>
            onWrite({ kind: 'streamAdd', key, id: '*', fields: [[field, value]] })
          }
        />
      )
    default:
      return null
  }
}

/** Returns the shown text of the element with this name; null when it is not there, undefined when it is no text. */
function seenOf({ rows }: TableModel, name: string): string | null | undefined {
  const row = rows.find(([first]) => first === name)
  if (!row) return null
  return isEditableCell(row[1]) ? row[1] : undefined
}
