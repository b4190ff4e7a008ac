/*
 * Draws one variable of a tab as a labelled input with a selector for its mode. The value is not
 * kept here: it is read from the tab in the session, and a change to either control goes back
 * through `setQueryVar`. Only the list of offered recent values is local state, filled when the
 * input gets the focus and dropped when it loses it.
 */
import { useId, useState } from 'react'
import { isSecretVariable, type SavedVariableValue } from '../../shared/settings/variable-values'
import { useSession } from '../store/use-session'
import { Input } from '../ui/input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../ui/select'
import { EMPTY_VARIABLE_VALUE, validateVariableValue } from '../store/variables/variable-value'
import { setQueryVar } from './query-variables'

type Mode = SavedVariableValue['mode']

/**
 * The type demands a label for each mode, and the order here is the order in the selector.
 */
const modes: Record<Mode, string> = {
  text: 'Text',
  number: 'Number',
  date: 'Date',
  boolean: 'Boolean',
  null: 'NULL',
  raw: 'SQL',
}

const placeholders: Partial<Record<Mode, string>> = {
  number: '0',
  date: 'YYYY-MM-DD',
  boolean: 'true',
  raw: 'identifier or expression',
}

/** One variable with its kind and its value. Recent values are offered while one types. */
export function VariableField({ tabId, name }: { tabId: string; name: string }) {
  // Ties the label and the list of recent values to this input, so several fields can stand side
  // by side.
  const id = useId()
  // Only own keys count, since a variable named `constructor` would otherwise find what each
  // object inherits. A variable without a value gets the one shared empty value, so the selector
  // does not return a new object each time.
  const given = useSession(({ tabs }) => {
    const values = tabs.find((tab) => tab.id === tabId)?.queryVars ?? {}
    return Object.hasOwn(values, name) ? values[name]! : EMPTY_VARIABLE_VALUE
  })
  const recent = useSession(({ settings }) =>
    Object.hasOwn(settings.variableHistory, name) ? settings.variableHistory[name] : undefined,
  )
  // The offered values stay the same while the field has the focus. A run adds one, and the browser would
  // then open the list.
  const [offered, setOffered] = useState<readonly string[]>()
  // An empty value is not validated, so a field that is still to be filled is not marked as wrong.
  const problem = given.value ? validateVariableValue(given) : null
  // The patch is laid over the whole current value. With the text `12`, choosing Number passes on
  // mode `number` and still `12`; choosing NULL hides the input but passes the text on too.
  const change = (patch: Partial<SavedVariableValue>) =>
    setQueryVar(tabId, name, { ...given, ...patch })

  return (
    <span className="flex min-w-0 items-center gap-1.5">
      <label htmlFor={id} className="font-mono text-12">
        :{name}
      </label>
      {given.mode !== 'null' && (
        <Input
          id={id}
          type={isSecretVariable(name) ? 'password' : 'text'}
          className="h-6 w-40 min-w-16 font-mono [&::-webkit-calendar-picker-indicator]:hidden!"
          value={given.value}
          placeholder={placeholders[given.mode]}
          list={offered && `${id}-recent`}
          autoComplete="off"
          spellCheck={false}
          aria-invalid={problem !== null || undefined}
          title={problem ?? undefined}
          onFocus={() => setOffered(recent)}
          onBlur={() => setOffered(undefined)}
          onChange={(event) => change({ value: event.target.value })}
        />
      )}
      <Select value={given.mode} onValueChange={(mode: Mode) => change({ mode })}>
        <SelectTrigger aria-label={`Kind of :${name}`} className="h-6 w-21 shrink-0 text-12">
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {Object.entries(modes).map(([mode, label]) => (
            <SelectItem key={mode} value={mode}>
              {label}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
      {offered && (
        <datalist id={`${id}-recent`}>
          {offered.map((value) => (
            <option key={value} value={value} />
          ))}
        </datalist>
      )}
    </span>
  )
}
