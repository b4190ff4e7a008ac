// A plan in as few words as a model needs: one line a step, what it does with its rows below it.

import { redactComparedValues } from '../../../shared/redaction/redact-compared-values'
import { redactUnwrittenLiterals } from '../../../shared/redaction/redact-unwritten-literals'
import { isRecord } from '../../../shared/is-record'
import type { ShownPlan } from '../../store/plans/read-plan'
import { clipped } from '../../store/ai/clipped'

const MOST_CHARS = 14_000
const DETAILS = [
  'Index Cond',
  'Filter',
  'Rows Removed by Filter',
  'Hash Cond',
  'Join Filter',
  'Merge Cond',
  'Sort Key',
  'Sort Method',
  'Group Key',
  'Recheck Cond',
]
/**
 * Counts and methods are no literals of the statement, so describeStep does not hold them against
 * its text.
 */
const FIGURES = new Set(['Rows Removed by Filter', 'Sort Method'])

/** Of the values in its conditions, the plan shows only those that stand in the statement. */
export function describePlan(plan: ShownPlan, sql: string): string {
  if (plan.kind === 'text') return clipped(describeDrawing(plan.text, sql), MOST_CHARS)
  const { root, planningMs, executionMs } = plan
  const lines = [
    ...describeStep(root, 0, sql),
    ...(planningMs === undefined ? [] : [`Planning time: ${planningMs.toFixed(2)} ms`]),
    ...(executionMs === undefined ? [] : [`Execution time: ${executionMs.toFixed(2)} ms`]),
  ]
  return clipped(lines.join('\n'), MOST_CHARS)
}

function describeDrawing(drawn: string, sql: string): string {
  // The group in the pattern keeps the borders and line ends as cells of their own, so join('')
  // gives back the same drawing. Each box is judged alone: " 12 rows " is a figure and stays as it
  // is.
  const cells = drawn.split(/([│\n])/)
  const shown = cells
    .map((cell) => (DRAWN_FIGURES.test(cell) ? cell : redactUnwrittenLiterals(cell, sql)))
    .join('')
  // An even number of pieces means an odd number of quotes: "a = 'x" splits into two, so its text
  // runs on past the end of the cell.
  const isBroken = cells.some((cell) => cell.split("'").length % 2 === 0)
  return isBroken || redactComparedValues(drawn, '') !== drawn ? withoutTexts(shown) : shown
}

const DRAWN_FIGURES = /^\s*(?:~?[\d,]+ rows?\b|Total Time:|Row Groups Scanned:)[^']*$/

/** A drawn plan breaks long texts wherever its boxes end, so each is left out up to the end of its box. */
function withoutTexts(drawn: string): string {
  // Carried from line to line: after a line with a quote, the following ones are dropped until one
  // has a box edge or an estimate such as "~10 row". The line "a = 'xy" becomes "a = '***'", and
  // whatever stood behind the quote is lost.
  let isText = false
  const lines = drawn.split('\n').flatMap((line) => {
    if (isText && !/[╭╰├└┴]|~[\d,]+ row/.test(line)) return []
    const text = line.indexOf("'")
    isText = text >= 0
    return isText ? `${line.slice(0, text)}'***'` : line
  })
  return lines.join('\n')
}

/**
 * Goes depth first: the step, its details, then its children two spaces further in. A step that is
 * no record gives no lines, and its children are not looked for.
 */
function describeStep(step: unknown, depth: number, sql: string): string[] {
  if (!isRecord(step)) return []
  const { 'Node Type': type = '?', Schema: schema, Plans: steps } = step
  const { 'Relation Name': table, 'Index Name': index } = step
  const indent = '  '.repeat(depth)
  const figures = figuresOf(step)
  // Parts that are false or empty drop out below, so a step may read "- Index Scan on public.t
  // using t_pkey (cost=8 rows=1)" or just "- Result".
  const words = [
    `- ${redactUnwrittenLiterals(textOf(type), sql)}`,
    table !== undefined && `on ${schema === undefined ? '' : `${textOf(schema)}.`}${textOf(table)}`,
    index !== undefined && `using ${textOf(index)}`,
    figures && `(${figures})`,
  ]
  // The test against null keeps a count of 0, which a test for truth would drop.
  const details = DETAILS.filter((name) => step[name] != null).map((name) => {
    const text = redactComparedValues(textOf(step[name]), '***')
    return `${indent}  ${name}: ${FIGURES.has(name) ? text : redactUnwrittenLiterals(text, sql)}`
  })
  const children = Array.isArray(steps) ? steps : []
  return [
    indent + words.filter(Boolean).join(' '),
    ...details,
    ...children.flatMap((child) => describeStep(child, depth + 1, sql)),
  ]
}

function figuresOf(step: Record<string, unknown>): string {
  // Gives a list of one or none, so that spreading a figure that is missing or no number adds
  // nothing.
  const figure = (name: string, key: string, write: (value: number) => string = String) => {
    const value = step[key]
    return typeof value === 'number' ? [`${name}=${write(value)}`] : []
  }
  // Without actual rows the plan is only an estimate, and the loops and time are left out too.
  const wasRun = typeof step['Actual Rows'] === 'number'
  return [
    ...figure('cost', 'Total Cost', (cost) => String(Math.round(cost))),
    ...figure('rows', 'Plan Rows'),
    ...(wasRun ? figure('actual_rows', 'Actual Rows') : []),
    ...(wasRun ? figure('loops', 'Actual Loops') : []),
    ...(wasRun ? figure('time', 'Actual Total Time', (ms) => `${ms.toFixed(2)}ms`) : []),
    ...(step['Shared Read Blocks'] ? figure('read_blocks', 'Shared Read Blocks') : []),
  ].join(' ')
}

function textOf(value: unknown): string {
  return Array.isArray(value) ? value.join(', ') : String(value)
}
