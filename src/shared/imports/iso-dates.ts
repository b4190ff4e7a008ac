// Which day does 04.03.2024 mean? A spreadsheet writes dates as its user does, and a server reads the same
// digits by a setting that the user may never have seen. So dates are sent year first, which everyone reads
// alike, and the user sees the date that will be stored.

/** What comes first in a date with slashes or dashes. */
export type DateOrder = 'MDY' | 'DMY' | 'YMD'

/** Reads the order from PostgreSQL's setting DateStyle, such as "ISO, DMY". */
export function dateOrderOf(dateStyle = ''): DateOrder {
  return (/\b(?:DMY|YMD)$/.exec(dateStyle)?.[0] as DateOrder | undefined) ?? 'MDY'
}

/** Whether the values of a type are dates, or lists or ranges of them. */
export function holdsDates(typeName: string): boolean {
  return DATE_TYPE.test(typeName)
}

const DATE_TYPE =
  /^_?(?:date|datetime|timestamp|timestamptz|(?:date|ts|tstz)(?:multi)?range)(?:\(\d\))?(?: with(?:out)? time zone)?(?:\[\])*$/i

/**
 * The text with its dates written year first. Those with dots begin with the day, whatever the order. What
 * is no date in this order stays as it is, for the server to refuse.
 */
export function withIsoDates(text: string, order: DateOrder): string {
  return text.replace(
    NUMERIC_DATE,
    (date, first: string, separator: string, second: string, third: string) => {
      const isDotted = separator === '.'
      const readAs = isDotted ? 'DMY' : order
      const parts = { MDY: [third, first, second], DMY: [third, second, first] }
      const [year = '', month = '', day = ''] =
        readAs === 'YMD' ? [first, second, third] : parts[readAs]
      const isDate =
        year.length !== 1 && day.length <= 2 && Number(month) <= 12 && Number(day) <= 31
      // The server might take the 13th month of a date with dots for the 13th day.
      return isDate || isDotted ? `${fullYear(year)}-${two(month)}-${two(day)}` : date
    },
  )
}

const NUMERIC_DATE = /(?<![\d./-])(\d{1,2})([./-])(\d{1,2})\2(\d{4}|\d{1,2})(?!\d|[./-]\d)/g

/** As PostgreSQL and MySQL understand the last two digits. */
function fullYear(year: string): string {
  if (year.length > 2) return year
  return `${Number(year) < 70 ? 20 : 19}${two(year)}`
}

const two = (digits: string) => digits.padStart(2, '0')
