import { expect, test } from 'vitest'
import { attachAlias, sheetViewStem, uniqueViewNames, viewNamesFor } from './data-file-names'

test('views are named after their files, each by a name of its own', () => {
  const paths = ['/x/Sales Report (2024).csv', 'C:\\x\\Sales-Report-2024.csv.gz']
  expect(viewNamesFor(paths)).toEqual(['Sales_Report_2024', 'Sales_Report_2024_2'])
  expect(viewNamesFor(['.csv', '---.csv', `${'a'.repeat(100)}.csv`])).toEqual([
    'csv',
    'data',
    'a'.repeat(60),
  ])
  expect(uniqueViewNames(['sales', 'SALES'], ['Sales'])).toEqual(['sales_2', 'SALES_3'])
  expect(sheetViewStem('/x/book.xlsx', 'Q1 Totals')).toBe('book_Q1_Totals')
  expect(sheetViewStem('/x/book.xlsx', '***')).toBe('book')
})

test('attached connections are named after their connection', () => {
  expect(attachAlias('Prod DB')).toBe('pg_Prod_DB')
  expect(attachAlias('prod-db', ['pg_Prod_DB'])).toBe('pg_prod_db_2')
  expect(attachAlias('***')).toBe('pg')
})
