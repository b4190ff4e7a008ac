// The user and the password of most databases.

import { fieldLabel } from './field-label'
import { TextRow } from './form-row'
import { useFormView } from './form-view'

export function LoginRows() {
  const { form, saved, stored } = useFormView()
  const { engine, user } = form
  const optional = engine === 'redis' || engine === 'opensearch'
  return (
    <>
      <TextRow
        id="conn-user"
        label={fieldLabel('user')}
        value={user}
        placeholder={optional ? 'None' : undefined}
        onChange={(to, name) => ({ ...to, user: name })}
      />
      <TextRow
        id="conn-password"
        label={fieldLabel('password')}
        secret
        value={form.password}
        placeholder={stored.has('password') ? 'Unchanged' : undefined}
        hint={
          saved && form.password === ''
            ? stored.has('password')
              ? 'Leave it empty to keep the stored password.'
              : 'The stored password is not sent to another address, user or tunnel. Type it again.'
            : undefined
        }
        onChange={(to, password) => ({ ...to, password })}
      />
    </>
  )
}
