// Which names in a statement stand for tables? The same name may be a column, an alias or a query of a WITH, and only
// the words around it tell. Where that stays unclear, it counts as a table.

/** What is known so far within one pair of parentheses, or outside all. */
interface Clause {
  /** What stands between its commas. `anything`: tables, except after words that name something else. */
  lists: 'tables' | 'columns' | 'anything'
  /** Whether a table comes next. One that is only read may also be a function, or a query of a WITH. */
  next?: 'read' | 'changed' | undefined
  verb?: string // SELECT, DELETE and so on
  isJoined?: boolean // so that columns follow ON and USING
  isCall?: boolean // in which FROM is no clause: extract(year FROM born)
  isRecursive?: boolean // a WITH whose queries read themselves
  naming?: string // the query of a WITH that comes next
  isNamed?: boolean // such a query
  readonly queries: string[] // the names of those that came before
}

/** Returns them as they are written, with schemas and quotes. `skeleton`: the statement without its texts. */
export function tablesIn(skeleton: string, engine: string): string[] {
  const tables: string[] = []
  const [made = ''] = MAKES.exec(skeleton) ?? []
  const isDefinition = DEFINES.test(skeleton)
  let clauses: Clause[] = [{ lists: 'anything', queries: [] }]
  let last = ''
  const tokens = engine === 'sqlite' ? TOKENS_IN_SQLITE : TOKENS
  for (const { 0: token, index } of skeleton.slice(made.length).matchAll(tokens)) {
    const clause = clauses.at(-1)!
    const list = (lists: Clause['lists'], next?: Clause['next']) => {
      Object.assign(clause, { lists, next, isJoined: false })
    }
    const start = made.length + index
    const end = start + token.length
    const isBehind = (words: RegExp) => words.test(skeleton.slice(Math.max(0, start - 60), start))
    const isBefore = (words: RegExp) => words.test(skeleton.slice(end, end + 200))

    if (token === '(' || token === '[') clauses.push(within(clause, last))
    else if (token === ')' || token === ']') closeLast(clauses)
    else if (token === ';') clauses = [{ lists: 'anything', queries: [] }]
    else if (token === ',') clause.next = clause.lists === 'tables' ? 'read' : undefined
    else if (!NAME.test(token)) {
      if (clause.lists === 'anything') list('columns') // total := total + 1
    } else if (beginsQuery(clause, last) && isBefore(AS_QUERY)) {
      clause.naming = plain(token)
      clause.isRecursive ||= last === 'recursive'
      if (clause.isRecursive) clause.queries.push(clause.naming)
    } else if (token === 'from') {
      const isQuery = clause.verb !== undefined || clause.naming !== undefined || last === '('
      if ((isQuery || !clause.isCall) && !isBehind(IS_DISTINCT))
        list('tables', last === 'delete' ? 'changed' : 'read')
    } else if (token === 'join' || token === 'straight_join') {
      list('tables', 'read')
      clause.isJoined = true
    } else if (token === 'using') {
      if (clause.isJoined) clause.next = undefined
      else if (TAKES_USING.test(clause.verb ?? '')) list('tables', 'read')
      else list('columns')
    } else if (token === 'on') {
      // An index or a trigger is made ON a table. Elsewhere a condition follows.
      const isCondition = clause.isJoined || clauses.length > 1 || last === 'distinct'
      if (isDefinition && !isCondition) list('anything')
    } else if (token === 'into') {
      // SELECT … INTO makes a table, or sets a variable.
      list('columns', INSERTS.test(clause.verb ?? '') ? 'changed' : undefined)
    } else if (token === 'table') {
      if (last !== 'returns') list('tables', clause.next ?? 'read')
    } else if (VERBS.test(token) && !(FUNCTIONS.test(token) && isBefore(PARENTHESIS))) {
      clause.verb = token
      const isClause = /^(?:key|for)$/.test(last) // ON DUPLICATE KEY UPDATE a = 1
      if (CHANGES.test(token) && !isClause) list('tables', 'changed')
      else list('columns')
    } else if (BEGINS_COLUMNS.test(token) || BEGINS_STEP.test(`${last} ${token}`)) {
      list('columns')
    } else if (token === 'then' && clause.verb === undefined)
      list('anything') // the next statement
    else if (BEFORE_TABLE.test(`${last} ${token}`)) clause.next = 'changed'
    else if (token === 'in' && engine === 'sqlite' && !isBefore(PARENTHESIS)) clause.next = 'read'
    else if (MODIFIERS.test(token) && (clause.next || clause.lists === 'anything')) continue
    else if (isBefore(/^ ?:(?!:)/) && clause.next)
      continue // an alias: FROM goods: parts
    else {
      const isOfWith = clauses.some(({ queries }) => queries.includes(plain(token)))
      const isCalled = engine !== 'sqlite' && isBefore(PARENTHESIS) // which calls a table too
      const isTable = clause.next
        ? clause.next === 'changed' || !(isOfWith || isCalled)
        : clause.lists === 'anything' && (start > 0 || isBefore(ALONE)) && !isBehind(NAMES_OTHERS)
      if (isTable) tables.push(token)
      clause.next = undefined
    }
    last = token
  }
  return tables
}

/** Whether the name of a query may come now. A WINDOW names what is in its parentheses the same way. */
function beginsQuery({ verb }: Clause, last: string): boolean {
  return last === 'with' || last === 'recursive' || (last === ',' && verb !== 'select')
}

/** Returns what is known where a parenthesis opens. */
function within(clause: Clause, last: string): Clause {
  const { next, naming } = clause
  if (next) return { lists: 'tables', next, queries: [] }
  const isNamed = naming !== undefined && /^(?:as|materialized)$/.test(last)
  const isWithin = clause.lists === 'anything' && last === '(' // query_table([goods, parts])
  const lists = isWithin || HOLDS_TABLES.test(last) ? 'anything' : 'columns'
  return { lists, isCall: NAME.test(last), isNamed, queries: [] }
}

/** Goes back to the clause around a parenthesis that closes. A query of a WITH can be used from there on. */
function closeLast(clauses: Clause[]): void {
  const closed = clauses.length > 1 ? clauses.pop() : undefined
  const clause = clauses.at(-1)!
  clause.next = undefined
  if (closed?.isNamed && clause.naming !== undefined) clause.queries.push(clause.naming)
}

function plain(name: string): string {
  return name.replace(/["`[\]]/g, '')
}

const QUOTED = '"(?:[^"]|"")*"|`[^`]*`'
const PLAIN = '[\\w$\\u0080-\\uffff]+'
const tokensWith = (word: string) => new RegExp(`(?:${word})(?:\\.(?:${word}))*|''|\\S`, 'g')
const TOKENS = tokensWith(`${QUOTED}|${PLAIN}`)
const TOKENS_IN_SQLITE = tokensWith(`${QUOTED}|\\[[^\\]]*\\]|${PLAIN}`)
const NAME = /^(?:["`\w$\u0080-\uffff]|\[.)/
const ALONE = /^ ?(?:,|$)/ // a text that only names tables, and not: total > 0
const PARENTHESIS = /^ ?\(/

const MAKES = new RegExp(
  `^create (?:[a-z]+ )*?(?:table|view|sequence) (?:if not exists )?(?:${QUOTED}|\\[[^\\]]*\\]|[^\\s(,;"\`[]+)+`,
)
const DEFINES = /^(?:create|alter|drop|grant|revoke)\b/
const AS_QUERY = /^ ?(?:\([^()]*\) ?)?as (?:(?:not )?materialized )?\(/
const IS_DISTINCT = /\bis (?:not )?distinct $/
const VERBS =
  /^(?:select|insert|replace|update|delete|merge|load|truncate|pivot|unpivot|returning|values)$/
const CHANGES = /^(?:insert|replace|update|merge|truncate|pivot|unpivot)$/
const FUNCTIONS = /^(?:insert|replace|truncate)$/
const INSERTS = /^(?:insert|replace|merge|load)$/
const TAKES_USING = /^(?:delete|merge)$/
const BEGINS_COLUMNS = /^(?:where|set|by|having|limit|offset|window|qualify)$/
// The first words of a statement in a routine that names variables: IF, RETURN, FETCH. Its condition may stand alone.
const BEGINS_STEP =
  /^(?:|;|begin|else|loop|then) (?:continue|elseif|exit|fetch|for|foreach|get|if|not|perform|raise|return|until|while)$/
const BEFORE_TABLE =
  /^(?:value for|(?:select|insert|update|delete) to|partition of|(?:attach )?partition|.* (?:references|inherit)|(?:|\(|,) like)$/
const HOLDS_TABLES = /^(?:inherits|nextval|lastval|setval|query_table|table_\w+)$/
const MODIFIERS =
  /^(?:only|lateral|low_priority|quick|ignore|or|rollback|abort|fail|if|not|exists|concurrently|temp|temporary)$/
// CREATE INDEX price ON …, ADD CONSTRAINT price, DECLARE price int
const NAMES_OTHERS =
  /\b(?:declare|index|trigger|constraint|column|function|procedure|macro|type|domain|schema|policy|rule|role|user|savepoint|rename to)(?: concurrently)?(?: if (?:not )?exists)? $/
