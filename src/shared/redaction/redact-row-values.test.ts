import { expect, test } from 'vitest'
import { redactRowValues } from './redact-row-values'

test.each([
  // As the servers write them.
  [
    `Duplicate entry 'O'Brien' for key 'name' (statement 1 of 2)`,
    /^Duplicate .* for key 'name' \(/,
  ],
  [
    "Incorrect integer value: 'O'Brien' for column `d`.`t`.`id` at row 1",
    /for column `d`.`t`.`id`/,
  ],
  ["Truncated incorrect DECIMAL value: 'O'Brien'", /DECIMAL value/],
  [`date/time field value out of range: "12" O'Brien Street 5"`, /out of range: '\*\*\*'$/],
  ["Duplicate entry '5' O'Brien, Ulm' for key 'name'", /^Duplicate entry '\*\*\*' for key 'name'$/],
  ["Key (name)=(O'Brien) already exists.", /^Key \(name\)=/],
  [`invalid input syntax for type integer: "{"name":"O'Brien"}"`, /type integer: "\*\*\*"$/],
  ['value "O\'Brien" is out of range for type integer', /type integer$/],
  ['Duplicate key "name: O\'Brien" violates primary key constraint.', /primary key/],
  [
    "Could not convert string 'O'Brien' to INT32 when casting from source column name",
    /column name$/,
  ],
  ["Cannot parse string 'O'Brien' as Int32: syntax error", /as Int32/],
  ["Cannot parse uuid O'Brien: Cannot parse UUID from String", /: Cannot parse UUID/],
  ["Cannot parse date here: O'Brien: Cannot parse Date from String", /: Cannot parse Date/],
  ["Cannot parse boolean value here: 'O'Brien', should be 'true'", /, should be 'true'/],
  ["Invalid base64Decode value (O'Brien), cannot be decoded", /, cannot be decoded/],
  ["XPATH syntax error: '~O'Brien'", /^XPATH/],
  [
    "failed to parse field [age] of type [long] in document with id 'O'Brien'. Preview of field's value: 'O'Brien'",
    /^failed to parse field \[age\] of type \[long\]/,
  ],
  [`number_format_exception: For input string: "O'Brien"`, /^number_format/],
  [
    "failed to parse date field [O'Brien] with format [epoch_millis]",
    /with format \[epoch_millis\]$/,
  ],
  ["Can't parse boolean value [O'Brien], expected [true] or [false]", /\[true\] or \[false\]$/],
  ["failed to create query: 'O'Brien' is not an IP string literal.", /^failed to create query/],
  ["date:O'Brien in unsupported format, please use 'yyyy-MM-dd'", /please use 'yyyy-MM-dd'$/],
  ["CSV Error on Line: 2\nOriginal Line: 1,O'Brien,Ulm\nError when", /Line: \*\*\*\nError when$/],
  ['COPY people, line 2, column age: "O\'Brien"', /^COPY people, line 2, column age: /],
  ["[O'Brien]: version conflict, document already exists", /: version conflict, document/],
])('an error without the row value: %s', (error, rest) => {
  const hidden = redactRowValues(error)
  expect(hidden).toMatch(rest)
  expect(hidden).not.toContain('Brien')
})

test('the names in an error stay, or nobody could help', () => {
  const error = `relation "ordrs" does not exist\nHINT: Perhaps you meant the table "orders".`
  expect(redactRowValues(error)).toBe(error)
  const unknown = "Unknown column 'totl' in 'field list'"
  expect(redactRowValues(unknown)).toBe(unknown)
  const refused = "Invalid default value for 'paid_at'"
  expect(redactRowValues(refused)).toBe(refused)
})
