// What protects the way to the server: TLS, an SSH tunnel, or both.

import { Ellipsis } from 'lucide-react'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { agreesOnTls } from '../../shared/engines/engine-facts'
import { Button } from '../ui/button'
import { Checkbox } from '../ui/checkbox'
import { IconButton } from '../ui/icon-button'
import { Input } from '../ui/input'
import { ChoiceLabel } from '../ui/label'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../ui/select'
import { TextArea } from '../ui/text-area'
import type { SshForm, SshLogin, TlsForm } from './connection-form'
import { fieldLabel } from './field-label'
import { focusElement } from './focus-field'
import { FormRow, TextRow } from './form-row'
import { useFormView } from './form-view'
import { canTunnel } from './has-tunnel'
import { pickFile } from './pick-file'
import { changeForm } from './use-connection-editor'

export function SecuritySection() {
  const { form } = useFormView()
  return (
    <>
      <TlsRows />
      {canTunnel(form) && <SshRows />}
    </>
  )
}

const TLS_MODES: readonly [TlsForm['mode'], string, string][] = [
  ['disable', 'Off', 'Nothing is encrypted'],
  ['prefer', 'If available', 'Encrypts where the server can'],
  ['require', 'Require', 'Encrypts, checks nothing'],
  ['verify-ca', 'Verify CA', 'Checks the certificate'],
  ['verify-full', 'Verify full', 'Checks certificate and host'],
]

function changeTls(patch: Partial<TlsForm>): void {
  changeForm((form) => ({ ...form, tls: { ...form.tls, ...patch } }))
}

function TlsRows() {
  const { form } = useFormView()
  const { mode, certFile, keyFile, servername } = form.tls
  const [showsMore, setShowsMore] = useState(Boolean(certFile || keyFile || servername))
  const modes = TLS_MODES.filter(
    ([value]) => value !== 'prefer' || agreesOnTls(form.engine) || mode === 'prefer',
  )
  const meaning = modes.find(([value]) => value === mode)?.[2]
  return (
    <>
      <FormRow id="conn-ssl" label={fieldLabel('ssl')}>
        {(control) => (
          <>
            <Select
              value={mode}
              onValueChange={(value) => changeTls({ mode: value as TlsForm['mode'] })}
            >
              <SelectTrigger {...control} className="w-50 shrink-0">
                <SelectValue />
              </SelectTrigger>
              <SelectContent>
                {modes.map(([value, name]) => (
                  <SelectItem key={value} value={value}>
                    {name}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
            <span className="min-w-0 flex-1 truncate text-12 text-fg-2">{meaning}</span>
            {mode !== 'disable' && !showsMore && (
              <IconButton
                label="More TLS options"
                variant="plain"
                onClick={() => {
                  flushSync(() => setShowsMore(true))
                  focusElement('conn-cert') // this button is gone
                }}
              >
                <Ellipsis />
              </IconButton>
            )}
          </>
        )}
      </FormRow>
      {mode.startsWith('verify') && (
        <TlsFileRow
          id="conn-ca"
          label="CA certificate"
          field="caFile"
          placeholder="Those this computer trusts"
        />
      )}
      {mode !== 'disable' && showsMore && (
        <>
          <TlsFileRow id="conn-cert" label="Client certificate" field="certFile" />
          <TlsFileRow id="conn-key" label="Client key" field="keyFile" />
          <TextRow
            id="conn-servername"
            label="Server name"
            value={servername}
            placeholder={form.host}
            hint="The name that the certificate must bear, where it is not the host."
            onChange={(to, name) => ({ ...to, tls: { ...to.tls, servername: name } })}
          />
        </>
      )}
    </>
  )
}

function TlsFileRow({
  id,
  label,
  field,
  placeholder = 'None',
}: {
  id: string
  label: string
  field: 'caFile' | 'certFile' | 'keyFile'
  placeholder?: string
}) {
  const { form } = useFormView()
  return (
    <TextRow
      id={id}
      label={label}
      value={form.tls[field]}
      placeholder={placeholder}
      onChange={(to, path) => ({ ...to, tls: { ...to.tls, [field]: path } })}
    >
      <ChooseButton
        label={label}
        onClick={() =>
          void pickFile(label, (to, path) => ({ ...to, tls: { ...to.tls, [field]: path } }))
        }
      />
    </TextRow>
  )
}

function ChooseButton({ label, onClick }: { label: string; onClick: () => void }) {
  return (
    <Button type="button" size="pill" aria-label={`Choose ${label}`} onClick={onClick}>
      Choose…
    </Button>
  )
}

const SSH_LOGINS: Readonly<Record<SshLogin, string>> = {
  agent: 'SSH agent',
  keyFile: 'Key file',
  keyText: 'Pasted key',
  password: 'Password',
}

function changeSsh(patch: Partial<SshForm>): void {
  changeForm((form) => ({ ...form, ssh: { ...form.ssh, ...patch } }))
}

function SshRows() {
  const { form } = useFormView()
  const { enabled, address, login } = form.ssh
  return (
    <>
      <FormRow id="ssh-host" label={fieldLabel('ssh')}>
        {(control) => (
          <>
            <ChoiceLabel className="shrink-0">
              <Checkbox
                // Without a tunnel there is no address field, so whatever leads to that field leads to this
                // checkbox.
                id={enabled ? undefined : control.id}
                checked={enabled}
                onCheckedChange={(checked) => changeSsh({ enabled: checked === true })}
              />
              Connect through
            </ChoiceLabel>
            {enabled && (
              <Input
                {...control}
                aria-label="SSH server"
                value={address}
                placeholder="user@host"
                autoComplete="off"
                spellCheck={false}
                autoFocus={address === ''}
                className="font-mono"
                onChange={({ target }) => changeSsh({ address: target.value })}
              />
            )}
          </>
        )}
      </FormRow>
      {enabled && (
        <FormRow id="ssh-login" label="Log in with">
          {(control) => (
            <Select
              value={login}
              onValueChange={(value) => changeSsh({ login: value as SshLogin })}
            >
              <SelectTrigger {...control} className="w-50">
                <SelectValue />
              </SelectTrigger>
              <SelectContent>
                {Object.entries(SSH_LOGINS).map(([value, name]) => (
                  <SelectItem key={value} value={value}>
                    {name}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          )}
        </FormRow>
      )}
      {enabled && <SshSecretRows />}
    </>
  )
}

function SshSecretRows() {
  const { form, stored } = useFormView()
  const { login, password, keyFile, keyText, passphrase } = form.ssh
  return (
    <>
      {login === 'password' && (
        <TextRow
          id="ssh-password"
          label="SSH password"
          secret
          value={password}
          placeholder={stored.has('sshPassword') ? 'Unchanged' : undefined}
          onChange={(to, value) => ({ ...to, ssh: { ...to.ssh, password: value } })}
        />
      )}
      {login === 'keyFile' && (
        <TextRow
          id="ssh-key-file"
          label="Key file"
          value={keyFile}
          placeholder="~/.ssh/id_ed25519"
          onChange={(to, path) => ({ ...to, ssh: { ...to.ssh, keyFile: path } })}
        >
          <ChooseButton
            label="Key file"
            onClick={() =>
              void pickFile('SSH key', (to, path) => ({
                ...to,
                ssh: { ...to.ssh, keyFile: path },
              }))
            }
          />
        </TextRow>
      )}
      {login === 'keyText' && (
        <FormRow id="ssh-key-text" label="Private key">
          {(control) => (
            <TextArea
              {...control}
              rows={3}
              value={keyText}
              placeholder={
                stored.has('sshKey') ? 'Unchanged' : '-----BEGIN OPENSSH PRIVATE KEY-----'
              }
              onChange={({ target }) => changeSsh({ keyText: target.value })}
            />
          )}
        </FormRow>
      )}
      {(login === 'keyFile' || login === 'keyText') && (
        <TextRow
          id="ssh-passphrase"
          label="Passphrase"
          secret
          value={passphrase}
          placeholder={stored.has('sshPassphrase') ? 'Unchanged' : 'None'}
          onChange={(to, value) => ({ ...to, ssh: { ...to.ssh, passphrase: value } })}
        />
      )}
    </>
  )
}
