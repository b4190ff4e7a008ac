// What does a statement of ClickHouse change? It has many that destroy data without a DROP or DELETE in front, and
// more with each version, so only those that are known to destroy nothing count as harmless.

const NAME = String.raw`(?:"_"|[^\s.,()]+)(?: ?\. ?(?:"_"|[^\s.,()]+))?`
const ALTERED_TABLE = new RegExp(
  String.raw`^alter (?:temporary )?table (?:if exists )?${NAME}(?: on cluster (?:''|${NAME}))? ?(?=\(|\s|$)`,
)

// A view that refreshes itself puts its rows in the place of those that its target has, unless it appends them.
const REFRESHES_INTO = String.raw`materialized view .*\brefresh (?:every|after)\b(?:(?!\b(?:append|as)\b).)*\bto\b`

const HARMLESS = new RegExp(
  `^(?:${[
    String.raw`\(*(?:select|from|with|values|show|describe|desc|explain|exists|check|use|set|watch)\b`,
    String.raw`insert\b`,
    String.raw`create (?!or replace\b|${REFRESHES_INTO})|create or replace (?:view|function)\b`,
    String.raw`attach|undrop|grant|revoke|backup|kill|begin|commit|rollback`,
    String.raw`optimize (?!.*\b(?:deduplicate|cleanup)\b)`,
    String.raw`system (?:flush|reload|sync|start|wait|drop [a-z ]*cache)\b`,
    String.raw`alter (?:user|role|quota|row policy|policy|settings profile|profile|database)\b(?!.*\b(?:drop|rename)\b)`,
  ].join('|')})`,
)

const HARMLESS_ACTION = new RegExp(
  `^(?:${[
    'add (?:column|index|projection|constraint|statistics)',
    'modify (?:setting|comment|order by|sample by)|reset setting|comment column',
    String.raw`modify column (?:if exists )?\S+ (?:comment|codec|default|settings|remove (?:default|comment|codec|settings))(?!.*\bttl\b)`,
    'materialize (?:index|projection|statistics)',
    'attach (?:partition|part)|freeze|fetch (?:partition|part)',
  ].join('|')})\\b`,
)

const WRITES_ELSEWHERE = /\binsert into (?:table )?function\b/ // may overwrite a file

/** Judges the skeleton of one statement. */
export function clickhouseDestroys(skeleton: string): boolean {
  return skeleton.split(' parallel with ').some((statement) => {
    const actions = alterActions(statement)
    if (actions) return !actions.every((action) => HARMLESS_ACTION.test(action))
    return statement !== '' && (!HARMLESS.test(statement) || WRITES_ELSEWHERE.test(statement))
  })
}

/** The actions of an ALTER TABLE, each from its first word. Undefined for other statements. */
export function alterActions(statement: string): string[] | undefined {
  const skeleton = statement.replace(/`(?:[^`\\]|\\.|``)*`/g, '"_"')
  const table = ALTERED_TABLE.exec(skeleton)?.[0]
  if (table === undefined) return /^alter (?:temporary )?table\b/.test(skeleton) ? [''] : undefined
  const parts: string[] = []
  let depth = 0
  let part = ''
  for (const piece of skeleton.slice(table.length).split(/([()[\],])/)) {
    if (piece === ',' && depth === 0) {
      parts.push(part)
      part = ''
      continue
    }
    if (piece === '(' || piece === '[') depth++
    else if (piece === ')' || piece === ']') depth--
    part += piece
  }
  return [...parts, part]
    .map((part) => part.replace(/^[\s(]+/, '')) // an action may stand in parentheses
    .filter((part, index) => index === 0 || !/^[^\s=]+ ?=/.test(part)) // one more value of the same action
}
