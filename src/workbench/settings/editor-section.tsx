/*
 * Builds the rows of editor settings from two sources: font size and the linter rows go through
 * named settings, while line wrapping and the row limit are read from and written to the workbench
 * store. The option lists are worked out once, when the module loads, so rendering only passes
 * them on.
 */
import { MAX_RESULT_ROWS } from '../../shared/results/result-bounds'
import { ROW_LIMIT_CHOICES, useWorkbench } from '../store/use-workbench'
import { MigrationLinterRows } from './migration-linter-rows'
import { CheckRow, ChoiceRow, Rows, SettingChoice } from './setting-rows'

/**
 * Indexes 0 to 14 plus 10 give the sizes 10 to 24, both ends included.
 */
const FONT_SIZES = Array.from({ length: 15 }, (_, index) => index + 10).map((size) => ({
  value: size,
  label: `${size} px`,
}))

/**
 * A limit without a number stays that way as the value, and only its label falls back to
 * MAX_RESULT_ROWS.
 */
const ROW_LIMITS = ROW_LIMIT_CHOICES.map((limit) => ({
  value: limit,
  label: `${(limit ?? MAX_RESULT_ROWS).toLocaleString()} rows`,
}))

export function EditorSection() {
  const { wordWrap, setWordWrap, rowLimit, setRowLimit } = useWorkbench()
  return (
    <Rows>
      <SettingChoice setting="editorFontSize" label="Font size" options={FONT_SIZES} />
      <CheckRow caption="Long lines" checked={wordWrap} onChange={setWordWrap}>
        Wrap
      </CheckRow>
      <ChoiceRow
        label="Row limit"
        hint="Rows fetched per SQL statement. The SQL itself is never rewritten."
        value={rowLimit}
        options={ROW_LIMITS}
        onChange={setRowLimit}
      />
      <MigrationLinterRows />
    </Rows>
  )
}
