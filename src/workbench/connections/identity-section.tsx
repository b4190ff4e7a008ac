// How the user tells this connection from the others.

import { useState } from 'react'
import { ConnectionTag } from '../../shared/settings/settings-shape'
import { useSession } from '../store/use-session'
import { Dot, type DotTone } from '../ui/dot'
import { Input } from '../ui/input'
import { Segmented, type SegmentedOption } from '../ui/segmented'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../ui/select'
import { existingGroups } from './connection-groups'
import { FormRow, TextRow } from './form-row'
import { useFormView } from './form-view'
import { suggestedConnectionName } from './read-connection-form'
import { changeForm } from './use-connection-editor'

export function IdentitySection() {
  const { form } = useFormView()
  const savedConnections = useSession((session) => session.savedConnections)
  return (
    <>
      <TextRow
        id="conn-name"
        label="Name"
        plain
        value={form.name}
        placeholder={suggestedConnectionName(form, savedConnections)}
        onChange={(to, name) => ({ ...to, name })}
      />
      <FormRow id="conn-tag" label="Environment">
        {() => (
          <Segmented
            variant="track"
            ariaLabel="Environment"
            options={ENVIRONMENTS}
            value={form.tag ?? 'none'}
            onChange={(value) => {
              const tag = ConnectionTag.safeParse(value).data ?? null
              changeForm((to) => ({ ...to, tag }))
            }}
          />
        )}
      </FormRow>
      <GroupRow />
    </>
  )
}

const ENVIRONMENTS: readonly SegmentedOption[] = [
  { value: 'none', label: 'None' },
  { value: 'local', ...marked('Local', 'success') },
  { value: 'dev', ...marked('Dev', 'dev') },
  { value: 'staging', ...marked('Staging', 'warning') },
  { value: 'prod', ...marked('Prod', 'danger') },
]

function marked(label: string, tone: DotTone) {
  return { label, icon: <Dot tone={tone} className="size-1.75" /> }
}

const NO_GROUP = 'none'
const NEW_GROUP = 'new'
const named = (group: string) => `group:${group}`

function GroupRow() {
  const { form } = useFormView()
  const connections = useSession((session) => session.savedConnections)
  const groups = existingGroups(connections)
  const [isNew, setIsNew] = useState(false)
  const setGroup = (group: string) => changeForm((to) => ({ ...to, group }))
  const known = groups.find((group) => group.toLowerCase() === form.group.trim().toLowerCase())
  const typed = isNew || groups.length === 0 || (form.group.trim() !== '' && !known)
  return (
    <FormRow id="conn-group" label="Group">
      {(control) =>
        typed ? (
          <Input
            {...control}
            className="w-50"
            value={form.group}
            placeholder="None"
            autoComplete="off"
            autoFocus={isNew}
            onChange={({ target }) => setGroup(target.value)}
            onFocus={() => setIsNew(true)} // keeps the text field, which typing a known name would turn into the list
            onBlur={() => setIsNew(false)}
          />
        ) : (
          <Select
            value={known ? named(known) : NO_GROUP}
            onValueChange={(value) => {
              if (value === NEW_GROUP) setIsNew(true)
              setGroup(value.startsWith('group:') ? value.slice('group:'.length) : '')
            }}
          >
            <SelectTrigger {...control} className="w-50">
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              <SelectItem value={NO_GROUP}>None</SelectItem>
              {groups.map((group) => (
                <SelectItem key={group} value={named(group)}>
                  {group}
                </SelectItem>
              ))}
              <SelectItem value={NEW_GROUP}>New group…</SelectItem>
            </SelectContent>
          </Select>
        )
      }
    </FormRow>
  )
}
