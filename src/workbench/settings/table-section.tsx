/*
 * Draws the settings of table tabs, and below them the defaults for CSV export. The first group
 * binds each row to a setting of its own. The CSV rows all edit fields of the single csvExport
 * setting, so they go through useCsvOption, which reads one field and writes it back into the
 * whole. The option lists are typed by field, which keeps a value that the export does not know
 * from being offered.
 */
import type { CsvExportOptions } from '../../shared/exports/export-job'
import { useSession } from '../store/use-session'
import { numberOptions, spaced, type ChoiceOption } from './choice'
import { CheckRow, ChoiceRow, Rows, SettingCheck, SettingChoice, SubHeading } from './setting-rows'
import { useSetting } from './use-setting'

const PAGE_SIZES = [50, 100, 250, 500, 1000]
/**
 * Zero is a real choice here and gets its own label, "Always count exactly".
 */
const COUNT_THRESHOLDS = [0, 10_000, 100_000, 1_000_000, 10_000_000]

/** Table tabs, and what exports of them look like. */
export function TableSection() {
  // Read here as well as in SettingChoice, because numberOptions takes the current value along
  // with the offered ones.
  const pageSize = useSession((session) => session.settings.defaultPageSize)
  const threshold = useSession((session) => session.settings.estimatedCountThreshold)
  return (
    <>
      <Rows>
        <SettingChoice
          setting="defaultPageSize"
          label="Page size"
          hint="Rows per page when you open a table."
          options={numberOptions(PAGE_SIZES, pageSize, (rows) => `${rows} rows`)}
        />
        <SettingCheck setting="gridAlternatingRows" caption="Rows">
          Alternate row colours
        </SettingCheck>
        <SettingChoice
          setting="estimatedCountThreshold"
          label="Row counts"
          hint="Above this many rows a table shows the planner's estimate instead of running count(*)."
          options={numberOptions(COUNT_THRESHOLDS, threshold, (rows) =>
            rows === 0 ? 'Always count exactly' : `Estimate above ${rows.toLocaleString()}`,
          )}
        />
      </Rows>
      <SubHeading>CSV export defaults</SubHeading>
      <Rows>
        <CsvChoice field="delimiter" label="Delimiter" options={DELIMITERS} />
        <CsvChoice field="quote" label="Quote" options={QUOTES} />
        <CsvChoice field="nullAs" label="NULL values" options={NULLS} />
        <CsvChoice field="lineEnding" label="Line endings" options={LINE_ENDINGS} />
        <CsvCheck field="header" caption="Header">
          First line has column names
        </CsvCheck>
        <CsvCheck field="formulaGuard" caption="Spreadsheet safety">
          Prefix cells starting with = + - @ with an apostrophe so Excel and Sheets don&apos;t run
          them as formulas
        </CsvCheck>
      </Rows>
    </>
  )
}

/**
 * The choices for one field, with values limited to that field's type, so a misspelt value does
 * not compile.
 */
type Options<Field extends keyof CsvExportOptions> = readonly ChoiceOption<
  CsvExportOptions[Field]
>[]

const DELIMITERS: Options<'delimiter'> = [
  { value: ',', label: spaced('Comma  ,') },
  { value: ';', label: spaced('Semicolon  ;') },
  { value: '\t', label: 'Tab' },
  { value: '|', label: spaced('Pipe  |') },
]
const QUOTES: Options<'quote'> = [
  { value: '"', label: spaced('Double quote  "') },
  { value: "'", label: spaced("Single quote  '") },
]
/**
 * The values are names for a way of writing NULL. 'empty' is such a name and not the text put into
 * the cell.
 */
const NULLS: Options<'nullAs'> = [
  { value: 'empty', label: 'Empty field' },
  { value: 'NULL', label: 'The word NULL' },
]
const LINE_ENDINGS: Options<'lineEnding'> = [
  { value: 'lf', label: 'LF (macOS, Linux)' },
  { value: 'crlf', label: 'CRLF (Windows)' },
]

/**
 * The type parameter ties the options to the field: passing QUOTES with field="delimiter" is a
 * type error.
 */
function CsvChoice<Field extends 'delimiter' | 'quote' | 'nullAs' | 'lineEnding'>({
  field,
  ...row
}: {
  field: Field
  label: string
  options: Options<Field>
}) {
  const { value, change, error } = useCsvOption(field)
  return <ChoiceRow value={value} onChange={change} error={error} {...row} />
}

function CsvCheck({
  field,
  ...row
}: {
  field: 'header' | 'formulaGuard'
  caption: string
  children: string
}) {
  const { value, change, error } = useCsvOption(field)
  // Only a stored false clears the box, so a field that is undefined counts as on.
  return <CheckRow checked={value !== false} onChange={change} error={error} {...row} />
}

/**
 * Presents one field of csvExport as if it were a setting of its own, with the same value, change
 * and error that useSetting gives.
 */
function useCsvOption<Field extends keyof CsvExportOptions>(field: Field) {
  const { value, changeWith, error } = useSetting('csvExport')
  // Changes by a function of the options, not by a copy from this render, and keeps the other
  // fields. Choosing ";" turns { delimiter: ',', header: true } into { delimiter: ';', header:
  // true }.
  const change = (changed: CsvExportOptions[Field]) =>
    changeWith((options) => ({ ...options, [field]: changed }))
  return { value: value[field], change, error }
}
