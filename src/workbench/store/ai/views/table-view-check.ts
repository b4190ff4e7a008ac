// Does a view of a table that a model proposes make sense? Every name has to be one of the table's, exactly.
// A refusal is a sentence with which the model can mend its proposal.

import { isRecord } from '../../../../shared/is-record'
import { TableFilterOperator } from '../../../../shared/settings/saved-query'
import { filterProblem } from '../../tables/filter-draft'
import { needsValue } from '../../tables/filter-operators'
import type { TableView, ViewColumn } from '../../session/agent-card'
import { closeNames } from './close-names'
import { isHiddenValue } from './hidden-filter-values'

export type CheckedTableView =
  { readonly ok: true; readonly view: TableView } | { readonly ok: false; readonly error: string }

const MAX_SORT_KEYS = 10
const MAX_FILTERS = 20
const MAX_PAGE_SIZE = 1000
const MAX_LISTED_COLUMNS = 40

type ViewPart = 'columns' | 'sort' | 'filters'
type Sort = NonNullable<TableView['sort']>[number]
type Filter = NonNullable<TableView['filters']>[number]

/** `listNames` is false where the model may not learn the names of other columns. */
export function validateTableView(
  raw: unknown,
  columns: readonly ViewColumn[],
  { listNames = true }: { readonly listNames?: boolean } = {},
): CheckedTableView {
  const names = columns.map(({ name }) => name)
  try {
    if (!isRecord(raw)) throw new Refusal('The view must be an object.')
    const view: TableView = {
      ...(raw.columns != null && { columns: shownColumns(raw.columns) }),
      ...(raw.sort != null && { sort: sortKeys(raw.sort) }),
      ...(raw.filters != null && { filters: listOf(raw.filters, 'filters').map(filterOf) }),
      ...(raw.limit != null && { limit: pageSize(raw.limit) }),
    }
    return { ok: true, view }
  } catch (error) {
    if (error instanceof Refusal) return { ok: false, error: error.message }
    throw error
  }

  function shownColumns(sent: unknown): string[] {
    if (!Array.isArray(sent)) throw new Refusal('"columns" must be an array of column names.')
    const shown = sent.map((name: unknown) => {
      if (typeof name === 'string') return known(name, 'columns')
      throw new Refusal('"columns" must contain only column names (strings).')
    })
    if (shown.length === 0) throw new Refusal('"columns" must keep at least one column.')
    return [...new Set(shown)]
  }

  function sortKeys(sent: unknown): Sort[] {
    const keys = listOf(sent, 'sort').map((entry): Sort => {
      const column = known(entry.column, 'sort')
      const direction = wordOf(entry.direction, 'asc').toLowerCase()
      if (direction === 'asc' || direction === 'desc') return { column, direction }
      throw new Refusal(`Sort direction for "${column}" must be "asc" or "desc".`)
    })
    return keys.filter(
      (key, index) => keys.findIndex(({ column }) => column === key.column) === index,
    )
  }

  function filterOf(entry: Record<string, unknown>): Filter {
    const column = known(entry.column, 'filters')
    const { success, data: op } = TableFilterOperator.safeParse(wordOf(entry.op, '').toUpperCase())
    if (!success) {
      const allowed = TableFilterOperator.options.join(', ')
      const sent = String(entry.op ?? '')
      throw new Refusal(
        `Unsupported filter operator "${sent}" on "${column}". Allowed: ${allowed}.`,
      )
    }
    if (!needsValue(op)) return { column, op, value: '' }
    const sent = ['string', 'number', 'boolean'].includes(typeof entry.value)
      ? String(entry.value)
      : ''
    // A filter looks for the text itself. Models put the signs of a pattern around it all the same.
    const value = op.endsWith('LIKE') ? sent.replace(/^%(.*)%$/s, '$1') : sent
    if (!value.trim()) throw new Refusal(`Filter on "${column}" with ${op} needs a value.`)
    // A range or a list that cannot be read would be left out of the query, and all rows shown.
    const problem = isHiddenValue(value) ? undefined : filterProblem({ column, op, value })
    if (problem) throw new Refusal(`Filter on "${column}" with ${op}: ${problem}.`)
    return { column, op, value }
  }

  function known(name: unknown, part: ViewPart): string {
    const text = typeof name === 'string' ? name : ''
    if (names.includes(text)) return text
    throw new Refusal(unknownColumn(text, names, part, listNames))
  }
}

class Refusal extends Error {}

const limits = { sort: [MAX_SORT_KEYS, 'sort keys'], filters: [MAX_FILTERS, 'filters'] } as const

function listOf(sent: unknown, part: keyof typeof limits): Record<string, unknown>[] {
  if (!Array.isArray(sent)) throw new Refusal(`"${part}" must be an array.`)
  const [most, what] = limits[part]
  if (sent.length > most) throw new Refusal(`At most ${most} ${what} are allowed.`)
  return sent.map((entry: unknown) => (isRecord(entry) ? entry : {}))
}

function pageSize(sent: unknown): number {
  if (Number.isInteger(sent) && (sent as number) >= 1 && (sent as number) <= MAX_PAGE_SIZE) {
    return sent as number
  }
  throw new Refusal(`"limit" must be a whole number from 1 to ${MAX_PAGE_SIZE}.`)
}

function wordOf(sent: unknown, missing: string): string {
  return typeof sent === 'string' ? sent.trim() : missing
}

function unknownColumn(
  name: string,
  names: readonly string[],
  part: ViewPart,
  listNames: boolean,
): string {
  const message = `Unknown column "${name}" in "${part}".`
  if (!listNames) return message
  const close = closeNames(name, names)
  const closeOnes = close.length > 0 ? ` Close names: ${close.join(', ')}.` : ''
  const more = names.length > MAX_LISTED_COLUMNS ? ', …' : ''
  const available = names.slice(0, MAX_LISTED_COLUMNS).join(', ') + more
  return `${message}${closeOnes} Available columns: ${available}.`
}
