// What this connection may change, and what runs when it opens.

import { useState } from 'react'
import { engineCaps } from '../../shared/engines/engine-caps'
import type { SafeModeLevel } from '../../shared/settings/settings-shape'
import { SAFE_MODE_LABEL, SAFE_MODE_LEVELS } from '../store/safe-mode/safe-mode-level'
import { useSession } from '../store/use-session'
import { Button } from '../ui/button'
import { Checkbox } from '../ui/checkbox'
import { ChoiceLabel } from '../ui/label'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../ui/select'
import { TextArea } from '../ui/text-area'
import { FormRow } from './form-row'
import { useFormView } from './form-view'
import { changeForm } from './use-connection-editor'

export function SafetySection() {
  const { form } = useFormView()
  const { engine, readOnly } = form
  const isPostgres = engine === 'postgres'
  return (
    <>
      {engineCaps(engine).sql && <SafeModeRow />}
      {isPostgres && <AlwaysSafeRunRow />}
      <FormRow
        id="conn-read-only"
        label=""
        hint={readOnly ? 'Ketrel refuses everything that writes.' : undefined}
      >
        {(control) => (
          <ChoiceLabel>
            <Checkbox
              {...control}
              checked={readOnly}
              onCheckedChange={(checked) =>
                changeForm((to) => ({ ...to, readOnly: checked === true }))
              }
            />
            Read-only
          </ChoiceLabel>
        )}
      </FormRow>
      {isPostgres && <StartupSqlRow />}
    </>
  )
}

const DEFAULT_LEVEL = 'default'

function SafeModeRow() {
  const { form } = useFormView()
  const usual = useSession((session) => session.settings.safeModeDefault)
  const { hint } = SAFE_MODE_LABEL[form.safeMode ?? usual]
  return (
    <FormRow id="conn-safe-mode" label="Safe mode" hint={hint}>
      {(control) => (
        <Select
          value={form.safeMode ?? DEFAULT_LEVEL}
          onValueChange={(value) => {
            const safeMode = value === DEFAULT_LEVEL ? null : (value as SafeModeLevel)
            changeForm((to) => ({ ...to, safeMode }))
          }}
        >
          <SelectTrigger {...control} className="w-72">
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            <SelectItem value={DEFAULT_LEVEL}>Default: {SAFE_MODE_LABEL[usual].label}</SelectItem>
            {SAFE_MODE_LEVELS.map((level) => (
              <SelectItem key={level} value={level}>
                {SAFE_MODE_LABEL[level].label}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      )}
    </FormRow>
  )
}

function AlwaysSafeRunRow() {
  const { form } = useFormView()
  const usual = form.tag === 'prod'
  return (
    <FormRow
      id="conn-always-safe-run"
      label=""
      hint="Shows the changed rows before anything is saved."
    >
      {(control) => (
        <ChoiceLabel>
          <Checkbox
            {...control}
            checked={form.alwaysSafeRun ?? usual}
            onCheckedChange={(checked) => {
              const chosen = checked === true
              // The usual value is not stored as the user's own choice.
              changeForm((to) => ({ ...to, alwaysSafeRun: chosen === usual ? null : chosen }))
            }}
          />
          Always Safe Run writes
        </ChoiceLabel>
      )}
    </FormRow>
  )
}

function StartupSqlRow() {
  const { form } = useFormView()
  const [isAdded, setIsAdded] = useState(false)
  const isOpen = isAdded || form.startupSql !== '' // which a URL may have brought
  return (
    <FormRow
      id="conn-startup-sql"
      label="Start-up SQL"
      hint={isOpen ? 'Runs after each connect, before anything else.' : undefined}
    >
      {(control) =>
        isOpen ? (
          <TextArea
            {...control}
            rows={3}
            value={form.startupSql}
            placeholder="SET search_path TO app, public;"
            autoFocus={form.startupSql === ''}
            onFocus={() => setIsAdded(true)} // it stays when it is emptied
            onChange={({ target }) => changeForm((to) => ({ ...to, startupSql: target.value }))}
          />
        ) : (
          <Button id={control.id} type="button" size="sm" onClick={() => setIsAdded(true)}>
            Add…
          </Button>
        )
      }
    </FormRow>
  )
}
