/*
 * Shows the options by which a CSV file is split into values, and reports each change to the
 * caller. It keeps no state: the values come in through csv, and onChange gets just the option
 * that changed, so the caller has to merge it with the rest. The one translation is for the quote,
 * where the empty string of the options and the word none of the list stand for each other.
 */
import type { ImportCsvOptions } from '../../../shared/imports/import-job'
import { Checkbox } from '../../ui/checkbox'
import { Field } from '../../ui/field'
import { Input } from '../../ui/input'
import { ChoiceLabel } from '../../ui/label'
import { ChoiceField } from '../inputs/choice-field'

/**
 * The values are the characters themselves, the tab included, and go into the options as they are.
 */
const DELIMITERS = [
  { value: ',', label: 'Comma ( , )' },
  { value: ';', label: 'Semicolon ( ; )' },
  { value: '\t', label: 'Tab' },
  { value: '|', label: 'Pipe ( | )' },
]

const NO_QUOTE = 'none' // an empty value would stand for no choice
/**
 * None is a choice like the others here; CsvFields turns it into an empty quote on the way out and
 * back again on the way in.
 */
const QUOTES = [
  { value: '"', label: 'Double quote ( " )' },
  { value: "'", label: "Single quote ( ' )" },
  { value: NO_QUOTE, label: 'None' },
]

/** How the values of a CSV file are told apart. */
export function CsvFields({
  csv: { delimiter, quote, header, nullString, exported },
  disabled,
  onChange,
}: {
  /**
   * When exported is missing, the checkbox for apostrophes isn't shown. Otherwise it switches
   * between guarded and plain.
   */
  csv: ImportCsvOptions
  disabled: boolean
  onChange: (change: Partial<ImportCsvOptions>) => void
}) {
  // Disabling the fieldset disables the native controls inside it, so they don't need the flag one
  // by one.
  return (
    <fieldset disabled={disabled} className="flex flex-wrap items-end gap-3">
      <ChoiceField
        label="Delimiter"
        value={delimiter}
        options={DELIMITERS}
        onChange={(delimiter) => onChange({ delimiter })}
      />
      <ChoiceField
        label="Quote"
        ariaLabel="Quote character"
        value={quote || NO_QUOTE}
        options={QUOTES}
        onChange={(quote) => onChange({ quote: quote === NO_QUOTE ? '' : quote })}
      />
      <Field label="NULL string" className="flex-1">
        {(control) => (
          <Input
            {...control}
            spellCheck={false}
            className="font-mono"
            placeholder="empty = empty cells"
            title="A cell without quotes that holds this text is read as NULL"
            value={nullString ?? ''}
            onChange={({ target }) => onChange({ nullString: target.value })}
          />
        )}
      </Field>
      <ChoiceLabel className="h-6.5">
        <Checkbox
          checked={header}
          onCheckedChange={(checked) => onChange({ header: checked === true })}
        />
        First row is a header
      </ChoiceLabel>
      {exported && (
        <div className="w-full">
          <ChoiceLabel title="Exports put them there so that spreadsheets do not run the cells as formulas">
            <Checkbox
              checked={exported === 'guarded'}
              onCheckedChange={(checked) => onChange({ exported: checked ? 'guarded' : 'plain' })}
            />
            Remove apostrophes before = + - @
          </ChoiceLabel>
        </div>
      )}
    </fieldset>
  )
}
