// Of which kind does a text look: a number, a date, yes or no? Wider than the types that a database reads, since
// 12,50 € and 13.01.24 are values too, and no names of columns.

export type ValueKind =
  | 'text'
  | 'missing'
  | 'number'
  | 'percentage'
  | 'date'
  | 'time'
  | 'boolean'
  | 'id'
  | 'address'
  | 'document'

export function valueKind(value: string): ValueKind {
  const text = value.trim()
  const kind = KINDS.find(([, pattern]) => pattern.test(text))?.[0]
  return kind ?? (NUMBER.test(text.replace(/\s/g, '')) ? 'number' : 'text')
}

const NUMBER = /^[-+(]?\p{Sc}?[-+]?(?:\d[\d.,'’]*|[.,]\d+)(?:e[-+]?\d+)?[-)\p{Sc}]*$/iu

const MONTH = 'jan|feb|mar|mär|apr|may|mai|jun|jul|aug|sep|oct|okt|nov|dec|dez'

const KINDS: readonly [ValueKind, RegExp][] = [
  // What spreadsheets and programs write where a number could not be worked out.
  ['number', /^(?:#(?:N\/A|[A-Z]+[!?]|DIV\/0!|NV)|nan)$/i],
  ['missing', /^(?:n\/a|null|-)$/i],
  ['boolean', /^(?:true|false|yes|no)$/i],
  ['percentage', /^[-+]?\d[\d\s.,'’]*%$/],
  ['date', /^\[?\d{1,4}([-/.])\d{1,2}\1\d{1,4}(?:[T ,].*)?$/],
  [
    'date',
    new RegExp(`^\\[?(?:\\w{3,9},? )?\\d{1,2}[-/. ]+(?:${MONTH})\\p{L}*[-/., ]+\\d{2,4}\\b`, 'iu'),
  ],
  ['date', new RegExp(`^\\[?(?:\\w{3,9},? )?(?:${MONTH})\\p{L}*\\.? \\d{1,2}\\b`, 'iu')],
  ['time', /^\d{1,3}:\d{2}(?::\d{2}(?:[.,]\d+)?)?(?: ?[ap]m)?$/i],
  ['id', /^\{?[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\}?$/i],
  ['address', /^(?:\w+:\/\/\S+|[^\s@]+@[^\s@]+)$/],
  ['document', /^(?:\{.*\}|\[.*\])$/s],
]
