// Which variables of MySQL does a statement set, and which does it use? A new session has none of them, and the next
// UPDATE would store NULL.

import { MARIADB_BLOCK, runSkeletonWithNames } from '../../shared/sql/sql-skeleton'

export interface UserVariables {
  /** Those that may have another value after the statement. */
  readonly sets: readonly string[]
  readonly uses: readonly string[]
  /** Whether a SET gives nothing but plain values, so that it does the same when it runs again. */
  readonly isPlain: boolean
  /** Whether a SET gives the session settings, and not only variables. */
  readonly hasSettings: boolean
}

/** The names come in small letters and without quotes: @'a b' is `@a b`. */
export function userVariables(sql: string): UserVariables {
  // A name may be a text, which a skeleton hides.
  const skeleton = runSkeletonWithNames(sql.replace(NAMED_BY_TEXT, '@`$2`'), 'mysql')
  const found = MAKES_ROUTINE.test(skeleton) ? NONE : variablesOf(skeleton) // whose body runs later
  return { ...found, sets: found.sets.map(plain), uses: found.uses.map(plain) }
}

const NONE: UserVariables = { sets: [], uses: [], isPlain: true, hasSettings: false }
const VARIABLE = '(?<![\\w@\'"`$])@(?:`[^`]*`|"[^"]*"|\'\'|[\\w.$\\u0080-\\uffff]+)'
const NAMED_BY_TEXT = /(?<![\w'"`])@(['"])([\w.$\u0080-\uffff]+(?: [\w.$\u0080-\uffff]+)*)\1/g
const VARIABLES = new RegExp(VARIABLE, 'g')
const ASSIGNED = new RegExp(`${VARIABLE}(?= ?:=)|\\binto ${VARIABLE}(?: ?, ?${VARIABLE})*`, 'g')
// The usual way to begin to count rows, which comes before all else in the statement.
const BEGUN = new RegExp(`\\( ?select [^()]*?(${VARIABLE}) ?:= ?(?:-?[\\d.]+|null|'')`, 'g')
const MAY_DO_BOTH = new RegExp(`^call\\b|${MARIADB_BLOCK.source}`)
const MAKES_ROUTINE = /^(?:create|alter)\b[^(]*\b(?:procedure|function|trigger|event|package)\b/

function variablesOf(skeleton: string): UserVariables {
  const set = /^set (?!statement )/.exec(skeleton)
  if (set) return variablesOfSet(skeleton.slice(set[0].length))
  const found = skeleton.match(VARIABLES) ?? []
  const isChange = { isPlain: false, hasSettings: false }
  // A procedure or a block may do both with any of them.
  if (MAY_DO_BOTH.test(skeleton)) return { sets: found, uses: found, ...isChange }
  // From a file, or from what the server says of its last error.
  if (/^(?:load|get)\b/.test(skeleton)) return { sets: found, uses: [], ...isChange }
  const sets = (skeleton.match(ASSIGNED) ?? []).flatMap((part) => part.match(VARIABLES) ?? [])
  const begun = [...skeleton.matchAll(BEGUN)].map(([, name]) => name)
  const read = skeleton.replace(ASSIGNED, '').match(VARIABLES) ?? []
  return { sets, uses: read.filter((name) => !begun.includes(name)), ...isChange }
}

function variablesOfSet(assignments: string): UserVariables {
  const sets: string[] = []
  const uses: string[] = []
  let isPlain = true
  let hasSettings = false
  for (const assignment of atTopCommas(assignments)) {
    const [, target = '', value = assignment] = /^([^=]*?) ?:?= ?(.*)$/.exec(assignment) ?? []
    uses.push(...(value.match(VARIABLES) ?? []).filter((name) => !sets.includes(name)))
    const [variable] = target.match(VARIABLES) ?? []
    if (variable === undefined) hasSettings = true
    else sets.push(variable)
    isPlain &&= (variable === undefined ? PLAIN_SETTING : LITERAL).test(value)
  }
  return { sets, uses, isPlain, hasSettings }
}

const LITERAL =
  /^(?:[-+]? ?[\d.]+(?:e[-+]?\d+)?|0x[\da-f]+|null|true|false|(?:_\w+ ?|[nbx])?(?:''|"[^"]*")(?: collate \w+)?);?$/
const PLAIN_SETTING = /^[^@(]*$/ // a word is one too: SET sql_mode = ansi

function atTopCommas(text: string): string[] {
  const parts = ['']
  let depth = 0
  for (const [piece] of text.matchAll(/"[^"]*"|`[^`]*`|[^"`]/g)) {
    if (piece === '(') depth++
    else if (piece === ')') depth--
    if (piece === ',' && depth === 0) parts.push('')
    else parts[parts.length - 1] += piece
  }
  return parts.map((part) => part.trim())
}

function plain(variable: string): string {
  return variable.replace(/[`"]/g, '')
}
