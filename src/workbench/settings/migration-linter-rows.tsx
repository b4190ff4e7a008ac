/*
 * Offers the switch of the migration linter and, only while it is on, the lowest severity to show
 * and a list of rules. The muted rules are stored as a list of ids, while the boxes show the
 * opposite: a ticked rule is active. A click therefore goes from RuleItem as "muted or not" to
 * RulesRow, which adds the id to the stored list or takes it out.
 */
import { useId } from 'react'
import { LINT_RULES, type LintRule } from '../editor/migrations/lint-rules'
import { useSession } from '../store/use-session'
import { Checkbox } from '../ui/checkbox'
import { Field } from '../ui/field'
import type { ChoiceOption } from './choice'
import { SettingCheck, SettingChoice } from './setting-rows'
import { useSetting } from './use-setting'

export function MigrationLinterRows() {
  // Subscribes to the setting itself, so the rows below appear or vanish as soon as the box above
  // changes it.
  const isOn = useSession((session) => session.settings.migrationLintEnabled)
  return (
    <>
      <SettingCheck
        setting="migrationLintEnabled"
        caption="Migration linter"
        hint="Flags blocking or rewriting DDL in Preview SQL panels and the SQL editor, with a safer alternative."
      >
        Check DDL for unsafe migrations
      </SettingCheck>
      {isOn && (
        <>
          <SettingChoice
            setting="migrationLintMinSeverity"
            label="Show findings"
            options={SEVERITIES}
          />
          <RulesRow />
        </>
      )}
    </>
  )
}

/**
 * Each choice is a lower bound, so the list narrows from top to bottom. It may stand below the
 * component that uses it because it is read only at render, after the module has loaded.
 */
const SEVERITIES: readonly ChoiceOption<LintRule['severity']>[] = [
  { value: 'info', label: 'All (info and above)' },
  { value: 'warn', label: 'Warnings and errors' },
  { value: 'error', label: 'Errors only' },
]

function RulesRow() {
  const { value: muted, changeWith, error } = useSetting('migrationLintMuted')

  // Works on the ids handed to the callback and not on the rendered list, which may be older when
  // boxes are clicked quickly. The Set keeps an id from being stored twice: muting "b" in ["a",
  // "b"] leaves ["a", "b"], and unmuting it gives ["a"].
  function setMuted(id: string, isMuted: boolean): void {
    void changeWith((ids) =>
      isMuted ? [...new Set([...ids, id])] : ids.filter((other) => other !== id),
    )
  }

  return (
    <Field layout="row" label="Rules" hint="Untick a rule to mute it everywhere." error={error}>
      {({ 'aria-describedby': note }) => (
        <ul
          aria-label="Rules"
          aria-describedby={note}
          className="max-h-50 w-full overflow-auto rounded-sm px-2 py-1 inset-ring inset-ring-line-strong"
        >
          {LINT_RULES.map((rule) => (
            <RuleItem
              key={rule.id}
              rule={rule}
              muted={muted.includes(rule.id)}
              onMute={(isMuted) => setMuted(rule.id, isMuted)}
            />
          ))}
        </ul>
      )}
    </Field>
  )
}

function RuleItem({
  rule: { title, severity },
  muted,
  onMute,
}: {
  rule: LintRule
  muted: boolean
  onMute: (muted: boolean) => void
}) {
  // Ties the label to its box, so that a click on the title toggles the rule too.
  const id = useId()
  return (
    <li className="flex h-6 items-center gap-2">
      <Checkbox id={id} checked={!muted} onCheckedChange={(checked) => onMute(checked !== true)} />
      <label htmlFor={id} className="min-w-0 truncate">
        {title} <span className="pl-1 text-12 text-fg-2">{severity}</span>
      </label>
    </li>
  )
}
