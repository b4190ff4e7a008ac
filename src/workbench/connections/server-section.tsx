// Where the database is and who logs in.

import { Input } from '../ui/input'
import { fieldLabel } from './field-label'
import { FormRow, TextRow } from './form-row'
import { useFormView } from './form-view'
import { LoginRows } from './login-rows'
import { namesSentinels } from './names-sentinels'
import { SearchLoginRows } from './search-login-rows'
import { changeForm, readAddress } from './use-connection-editor'

/**
 * Keeps no state of its own: each keystroke goes into the editor's store through changeForm, and
 * the new value comes back from useFormView. The port shares the host's row, so a port problem
 * points to conn-host-note, the note of that row. An address is read only when the host field
 * loses focus, since a half-typed one would be taken apart too early.
 */
export function ServerSection() {
  const { form, problems } = useFormView()
  const { engine } = form
  return (
    <>
      <FormRow
        id="conn-host"
        label={fieldLabel('host')}
        beside="conn-port"
        hint={engine === 'redis' ? REDIS_HOSTS : undefined}
      >
        {(control) => (
          <>
            <Input
              {...control}
              value={form.host}
              autoComplete="off"
              spellCheck={false}
              className="font-mono"
              onChange={({ target }) => changeForm((to) => ({ ...to, host: target.value }))}
              onBlur={readAddress}
            />
            <label htmlFor="conn-port" className="text-fg-2">
              {fieldLabel('port')}
            </label>
            <Input
              id="conn-port"
              inputMode="numeric"
              aria-invalid={problems.has('conn-port') || undefined}
              aria-describedby={problems.has('conn-port') ? 'conn-host-note' : undefined}
              value={form.port}
              autoComplete="off"
              className="w-18 shrink-0 font-mono"
              onChange={({ target }) => changeForm((to) => ({ ...to, port: target.value }))}
            />
          </>
        )}
      </FormRow>
      {engine !== 'opensearch' && (
        <TextRow
          id="conn-db"
          label={fieldLabel('database')}
          value={form.database}
          placeholder={DATABASE_HINT[engine]}
          onChange={(to, database) => ({ ...to, database })}
        />
      )}
      {engine === 'opensearch' ? <SearchLoginRows /> : <LoginRows />}
      {namesSentinels(form) && <SentinelRows />}
    </>
  )
}

/**
 * Can stand below the component, as it is read only when ServerSection renders, after the module
 * has loaded.
 */
const REDIS_HOSTS = 'Or unix:/path, cluster://host,host or sentinel://host,host/master.'

/**
 * Shown while the field is empty, and never written to the form: with redis the user sees 0 while
 * form.database stays empty. An engine without an entry gets no placeholder.
 */
const DATABASE_HINT: Partial<Record<string, string>> = {
  postgres: 'The one named like the user',
  mysql: 'All of them',
  clickhouse: 'default',
  redis: '0',
}

/**
 * Both onChange handlers copy the form and the sentinel object inside it. The form as opened may
 * be the same object as the one being edited, so changing it in place would alter both, and
 * hasChanges would find no difference.
 */
function SentinelRows() {
  const { form, stored } = useFormView()
  const { sentinel } = form
  return (
    <>
      <TextRow
        id="conn-sentinel-user"
        label="Sentinel user"
        value={sentinel.user}
        placeholder="None"
        onChange={(to, user) => ({ ...to, sentinel: { ...to.sentinel, user } })}
      />
      <TextRow
        id="conn-sentinel-password"
        label="Sentinel password"
        secret
        value={sentinel.password}
        placeholder={stored.has('sentinelPassword') ? 'Unchanged' : 'None'}
        onChange={(to, password) => ({ ...to, sentinel: { ...to.sentinel, password } })}
      />
    </>
  )
}
