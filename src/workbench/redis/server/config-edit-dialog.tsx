import { useState } from 'react'
import { ipc } from '../../base/ipc'
import { Field } from '../../ui/field'
import { Input } from '../../ui/input'
import { ActionDialog } from '../dialogs/action-dialog'
import type { ServerRow } from './server-rows'
import { isPassword } from './server-sections'

export interface ConfigEditDialogProps {
  parameter: ServerRow | null // its name and its value
  onClose: () => void
  onChanged: () => Promise<void>
}

export function ConfigEditDialog({ parameter, onClose, onChanged }: ConfigEditDialogProps) {
  const [edited, setEdited] = useState(parameter)
  const [value, setValue] = useState('')
  const [wasOpen, setWasOpen] = useState(false)
  if (wasOpen !== (parameter !== null)) {
    setWasOpen(parameter !== null)
    if (parameter) {
      setEdited(parameter) // stays in view while the dialog fades
      setValue(parameter[1] ?? '')
    }
  }
  if (!edited) return null
  const [name = ''] = edited
  return (
    <ActionDialog
      open={parameter !== null}
      onOpenChange={onClose}
      title={`CONFIG SET ${name}`}
      description="Changes the live server configuration (not redis.conf)."
      confirmLabel="Apply"
      onConfirm={async () => {
        await ipc.redis.command(['CONFIG', 'SET', name, value])
        void onChanged()
      }}
    >
      <Field label="Value">
        {(control) => (
          <Input
            {...control}
            type={isPassword(name) ? 'password' : 'text'}
            value={value}
            onChange={({ target }) => setValue(target.value)}
            spellCheck={false}
            autoComplete="off"
            data-autofocus
            className="font-mono"
          />
        )}
      </Field>
    </ActionDialog>
  )
}
