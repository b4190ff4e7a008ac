/*
 * Draws the security rows of the settings, each bound to one stored setting by its key. Fixed
 * lists go straight to SettingChoice and the on/off settings to SettingCheck, which read and
 * change the value themselves. The numeric settings pass through NumberChoice, which reads the
 * current value first, so that numberOptions gets it together with the offered numbers. These
 * numbers are in different units (rows, seconds, milliseconds, days), and the labelOf of each row
 * turns them into words.
 */
import { SAFE_MODE_LABEL, SAFE_MODE_LEVELS } from '../store/safe-mode/safe-mode-level'
import { numberOptions, spaced, type ChoiceOption } from './choice'
import { Rows, SettingCheck, SettingChoice } from './setting-rows'
import { useSetting } from './use-setting'
import type { MaskStyle } from '../../shared/settings/settings-shape'

/**
 * The limit at which durationLabel goes over from seconds to minutes, and its divisor for the
 * minutes.
 */
const MINUTE_MS = 60_000

/** What protects the data from a mistake, and from the eyes of others. */
export function SecuritySection() {
  // Read here only for the hint, which explains the level now chosen; SettingChoice reads the same
  // setting for its own value. Inside the options callback, `level` is a different variable that
  // shadows this one.
  const { value: level } = useSetting('safeModeDefault')
  return (
    <Rows>
      <SettingChoice
        setting="safeModeDefault"
        label="Safe mode"
        options={SAFE_MODE_LEVELS.map((level) => ({
          value: level,
          label: SAFE_MODE_LABEL[level].label,
        }))}
        hint={`${SAFE_MODE_LABEL[level].hint} Default for connections without their own setting. Connections tagged PROD always ask before statements that destroy data, saved edits and imports; read-only connections never write.`}
      />
      <NumberChoice
        setting="safeRunRowThreshold"
        label="Safe Run warning"
        offered={[10, 100, 1_000, 10_000, 100_000]}
        labelOf={(rows) => `Above ${rows.toLocaleString()} rows`}
        hint="Safe Run (dry run of INSERT / UPDATE / DELETE) warns, and Commit turns red, above this many rows."
      />
      <NumberChoice
        setting="safeRunTimeoutSec"
        label="Safe Run timeout"
        offered={[30, 60, 300, 900, 1_800]}
        labelOf={(seconds) => durationLabel(seconds * 1_000)}
        hint="A Safe Run left undecided this long rolls back by itself, so it never holds locks open."
      />
      <NumberChoice
        setting="queryTimeoutMs"
        label="Query timeout"
        offered={[0, 5_000, 15_000, 30_000, 60_000, 300_000, 900_000]}
        labelOf={(ms) => (ms === 0 ? 'No timeout' : durationLabel(ms))}
        hint="Sets statement_timeout for every query you run. Long exports and monitoring are not affected."
      />
      <SettingCheck
        setting="presentationMode"
        caption="Presentation mode"
        hint="Hides emails, phones, card numbers, IPs and columns named like password, token or address in the grid, details, cell viewer, clipboard and AI context, and the host name in the title and capsule. Display only: nothing stored changes."
      >
        Mask sensitive data on screen
      </SettingCheck>
      <SettingChoice
        setting="maskStyle"
        label="Masking style"
        options={MASK_STYLES}
        hint="Passwords, tokens and secrets are always fully masked."
      />
      <SettingCheck
        setting="auditAllConnections"
        caption="Audit log"
        hint="Statements run on Prod-tagged connections are always appended to a local, hash-chained audit log (History → Audit)."
      >
        Record every connection, not only Prod
      </SettingCheck>
      <NumberChoice
        setting="auditRetentionDays"
        label="Audit retention"
        offered={[30, 90, 180, 365, 1_095]}
        labelOf={(days) => `${days} days`}
        hint="Older audit entries are deleted. The remaining log still verifies."
      />
    </Rows>
  )
}

/**
 * Stands below the component that uses it, which works because the component's body runs at
 * render, after the whole module has been evaluated.
 */
const MASK_STYLES: readonly ChoiceOption<MaskStyle>[] = [
  { value: 'initial', label: spaced('First letter  (a•••@example.com)') },
  { value: 'last4', label: spaced('Last four  (•••• 4242)') },
  { value: 'full', label: spaced('Everything  (•••)') },
]

interface NumberChoiceProps {
  setting: 'safeRunRowThreshold' | 'safeRunTimeoutSec' | 'queryTimeoutMs' | 'auditRetentionDays'
  label: string
  /**
   * In the unit of the setting: five minutes is 300 for safeRunTimeoutSec but 300_000 for
   * queryTimeoutMs.
   */
  offered: readonly number[]
  /**
   * Receives the value in the setting's own unit, so the Safe Run row multiplies by 1_000 before
   * it calls durationLabel.
   */
  labelOf: (value: number) => string
  hint: string
}

function NumberChoice({ setting, offered, labelOf, ...row }: NumberChoiceProps) {
  const { value } = useSetting(setting)
  return (
    <SettingChoice setting={setting} options={numberOptions(offered, value, labelOf)} {...row} />
  )
}

/** "30 seconds", "1 minute", "2.5 minutes". */
function durationLabel(ms: number): string {
  // 30_000 gives "30 seconds", while 60_000 is no longer below the limit and gives "1 minute".
  if (ms < MINUTE_MS) return `${ms / 1_000} seconds`
  // Not rounded, so 90_000 reads "1.5 minutes". Offer values that divide evenly, or the label
  // shows a long fraction.
  const minutes = ms / MINUTE_MS
  return `${minutes} ${minutes === 1 ? 'minute' : 'minutes'}`
}
