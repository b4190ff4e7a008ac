/*
 * Shows the draft of one role as a form and hands each change back to the editor through `edit`;
 * nothing is sent to the server from here. Nested values are replaced by changed copies, not
 * altered in place. The text of the group filter is kept in the editor's view, apart from the
 * draft. Only the connection limit has state of its own, because a number cannot hold text that is
 * half typed.
 */
import { useState } from 'react'
import { Badge } from '../../ui/badge'
import { CheckLine } from '../../ui/check-line'
import { Field } from '../../ui/field'
import { Input } from '../../ui/input'
import type { RoleAttrs, RoleFlag } from './role-statements'
import type { RolesEditor } from './use-roles-editor'

/**
 * The order here is the order on screen; the order of the SQL clauses is set elsewhere. The type
 * checks each entry but not that the list is complete, so a new flag needs a line here to get its
 * checkbox.
 */
const ATTR_LABELS: readonly [flag: RoleFlag, label: string][] = [
  ['login', 'Can log in'],
  ['superuser', 'Superuser'],
  ['createdb', 'Can create databases'],
  ['createrole', 'Can create roles'],
  ['inherit', 'Inherits privileges of member roles'],
  ['replication', 'Replication'],
  ['bypassrls', 'Bypass row-level security'],
]

/** Name, password, attributes and memberships of the role that is being edited. */
export function RoleSection({ editor }: { editor: RolesEditor }) {
  // `role` is the row as loaded and is absent while a new role is drafted. `draft` holds the
  // values being edited.
  const { work, view, role, roles, isLocked, edit } = editor
  const { draft } = work
  if (!draft) return null
  const { attrs, memberOf } = draft
  // `edit` is given whole top-level fields, so the other attributes have to be copied along.
  // Ticking `createdb` sends all nine attributes with just that one changed; sending it alone
  // would lose the other eight.
  const setAttr = (change: Partial<RoleAttrs>) => edit({ attrs: { ...attrs, ...change } })
  // A role cannot belong to itself, so it is not offered. A known role is recognised by its loaded
  // name: while "ann" is being renamed to "bea", "ann" is still the name in the list. The filter
  // only hides lines; a ticked group that is out of sight stays in `memberOf`.
  const groups = roles.filter(
    ({ name }) =>
      name !== (role ? role.name : draft.name) &&
      name.toLowerCase().includes(view.groupFilter.trim().toLowerCase()),
  )
  return (
    <fieldset disabled={isLocked} className="flex max-w-143 flex-col gap-2.5">
      <Field layout="row" label="Name">
        {(control) => (
          <Input
            {...control}
            key={role ? 'known' : 'new'} // takes the focus for each new role
            autoFocus={!role}
            value={draft.name}
            className="font-mono"
            spellCheck={false}
            onChange={({ target }) => edit({ name: target.value })}
          />
        )}
      </Field>
      <Field
        layout="row"
        label="Password"
        hint={role && 'Leave blank to keep the current password.'}
      >
        {(control) => (
          <Input
            {...control}
            type="password"
            autoComplete="new-password"
            value={draft.password ?? ''}
            onChange={({ target }) => edit({ password: target.value || null })}
          />
        )}
      </Field>
      <Field layout="row" label="Attributes">
        {() => (
          <div className="flex flex-col gap-1.5 py-1">
            {ATTR_LABELS.map(([flag, label]) => (
              <CheckLine
                key={flag}
                label={label}
                checked={attrs[flag]}
                disabled={isLocked}
                onChange={(isOn) => setAttr({ [flag]: isOn })}
              />
            ))}
          </div>
        )}
      </Field>
      <Field layout="row" label="Connections" hint="-1 means no limit.">
        {(control) => (
          <LimitField
            key={role?.name}
            control={control}
            value={attrs.connLimit}
            onChange={(connLimit) => setAttr({ connLimit })}
          />
        )}
      </Field>
      <Field layout="row" label="Valid until" hint="Empty means the password never expires.">
        {(control) => (
          <Input
            {...control}
            placeholder="2030-01-31 00:00:00+00"
            value={attrs.validUntil ?? ''}
            className="font-mono"
            onChange={({ target }) =>
              setAttr({ validUntil: target.value.trim() === '' ? null : target.value })
            }
          />
        )}
      </Field>
      <Field layout="row" label="Member of">
        {(control) => (
          <div className="flex w-full flex-col gap-1.5">
            <Input
              {...control}
              placeholder="Filter roles"
              value={view.groupFilter}
              onChange={({ target }) => editor.changeView({ groupFilter: target.value })}
            />
            <div className="-mx-1 flex max-h-36 flex-col gap-1.5 overflow-y-auto p-1">
              {groups.map(({ name }) => (
                <CheckLine
                  key={name}
                  label={name}
                  checked={memberOf.includes(name)}
                  disabled={isLocked}
                  onChange={(isOn) =>
                    edit({
                      memberOf: isOn
                        ? [...memberOf, name]
                        : memberOf.filter((other) => other !== name),
                    })
                  }
                />
              ))}
            </div>
          </div>
        )}
      </Field>
      {role && role.members.length > 0 && (
        <Field layout="row" label="Members">
          {() => (
            <span className="flex flex-wrap gap-1">
              {role.members.map((name) => (
                <Badge key={name}>{name}</Badge>
              ))}
            </span>
          )}
        </Field>
      )}
    </fieldset>
  )
}

/** Keeps what is typed, such as the minus sign on the way to -1. */
function LimitField({
  control,
  value,
  onChange,
}: {
  control: object
  value: number
  /**
   * Called on each change of the text, also while it is not yet a number; the limit is -1 then.
   */
  onChange: (limit: number) => void
}) {
  // Read from `value` only when the field is mounted. The key at the place of use mounts a new
  // field when another role is selected, so text typed for one role does not carry over.
  const [typed, setTyped] = useState(String(value))
  // The typed text is shown as long as it means the same number as `value`; otherwise `value`
  // wins. Typing "-" reports -1, and since "-" also reads as -1, the lone sign stays. If the draft
  // is set back to 5 while "12" is typed, the field shows "5".
  return (
    <Input
      {...control}
      inputMode="numeric"
      value={limitOf(typed) === value ? typed : String(value)}
      className="w-24 tabular-nums"
      onChange={({ target }) => {
        // Both are updated in one event, so that text and number agree in the next render. Without
        // the first call, typing "-" over "5" would at once turn into "-1".
        setTyped(target.value)
        onChange(limitOf(target.value))
      }}
    />
  )
}

/** 0 is a limit too: then nobody gets in. */
function limitOf(text: string): number {
  // Reads the leading whole number, so "12abc" gives 12 and "1.9" gives 1. Text without one, such
  // as "-" or a cleared field, counts as no limit.
  const limit = Number.parseInt(text, 10)
  return Number.isNaN(limit) ? -1 : limit
}
