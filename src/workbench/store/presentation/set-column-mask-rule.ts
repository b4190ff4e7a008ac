import {
  EMPTY_MASK_RULES,
  withoutColumnRule,
  withPlainColumn,
  withSensitiveColumn,
} from '../../../shared/masking/mask-rules'
import { MaskRule } from '../../../shared/settings/settings-shape'
import { useSession } from '../use-session'
import { useUpdateToasts } from '../use-update-toasts'

/** Stores whether the user wants a column of the open connection masked, whatever its name and values suggest. */
export function setColumnMaskRule(column: string, change: 'sensitive' | 'plain' | 'reset'): void {
  const { settings, activeConfig, updateSettings } = useSession.getState()
  if (!activeConfig) return
  const rules = settings.maskRules[activeConfig.id] ?? EMPTY_MASK_RULES
  const changed = changes[change](rules, column)
  // A stored rule beyond the limits would make all the others unreadable.
  if (!MaskRule.safeParse(changed).success) {
    useUpdateToasts.getState().push({
      id: 'mask-rule-refused',
      tone: 'warn',
      title: `The rule for ${column.slice(0, 40)} was not saved`,
      detail: 'A connection keeps rules for 500 columns, with names of up to 200 characters.',
      actions: [],
    })
    return
  }
  void updateSettings({ maskRules: { ...settings.maskRules, [activeConfig.id]: changed } })
}

const changes = {
  sensitive: withSensitiveColumn,
  plain: withPlainColumn,
  reset: withoutColumnRule,
}
