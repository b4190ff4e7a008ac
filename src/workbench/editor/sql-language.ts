// Colours SQL as the engine reads it: where its comments, strings and quoted names end, and which words it
// knows. Each engine is a language of its own for the code editor.

import { isSqlEngine, type SqlEngine } from '../../shared/engines/engine-caps'
import { sqlReading } from '../../shared/sql/sql-reading'
import { monaco } from './monaco'
import { registerSqlCompletion } from './sql-completion-provider'
import { sqlWords } from './sql-words'

/**
 * Ids already given to Monaco, kept for the life of the module. Without this check, each later
 * call would add another completion provider for the same language.
 */
const registered = new Set<string>()

/** The language to give a text of this engine; without one it is PostgreSQL's. */
export function sqlLanguageId(engine?: string | null): string {
  // A missing or unknown engine shares the id `sql-postgres` with PostgreSQL itself, so it gets no
  // registration of its own.
  const known = isSqlEngine(engine) ? engine : 'postgres'
  const id = `sql-${known}`
  if (!registered.has(id)) {
    registered.add(id)
    monaco.languages.register({ id })
    monaco.languages.setMonarchTokensProvider(id, tokensOf(known))
    monaco.languages.setLanguageConfiguration(id, configurationOf(known))
    registerSqlCompletion(id, known)
  }
  return id
}

/**
 * Builds a grammar for Monarch, which reads line by line and keeps its state between lines, so an
 * open comment or string goes on below. `root` only includes `code`, so that `body` can include
 * the same rules and add its own end.
 */
function tokensOf(engine: SqlEngine): monaco.languages.IMonarchLanguage {
  const reading = sqlReading(engine)
  const { keywords, types } = sqlWords(engine)
  // MySQL reads `"a"` as text, the other engines as a name. The opening rule and the inner state
  // both ask this, so a quote keeps one colour throughout.
  const quotesText = (quote: string) => quote === "'" || (quote === '"' && engine === 'mysql')

  const quoted = (quote: string): [string, string, string][] => [
    [quote, quotesText(quote) ? 'string' : 'identifier', `@quoted.${nameOf(quote)}`],
  ]
  // Where a blank is needed, `5--1` stays number, two delimiters, number, while `-- 1` is a
  // comment.
  const lineComment = reading.dashesNeedBlank ? /--(?=\s|$).*/ : /--.*/

  // The first rule that matches wins, so `e'` must precede the words and the `$tag$` of a code
  // body must precede the plain one. After `$fn$ begin` the state is `body.fn`, and only another
  // `$fn$` ends it, because `$S2` is then `fn`.
  return {
    ignoreCase: true,
    defaultToken: '',
    words: [...keywords, ...types.map((type) => type.toLowerCase())],
    tokenizer: {
      root: [{ include: '@code' }],
      code: [
        [/\s+/, ''],
        [lineComment, 'comment'],
        ...(reading.hashComments ? ([[/#.*/, 'comment']] as [RegExp, string][]) : []),
        [/\/\*/, 'comment', '@comment'],
        ...(reading.escapeStrings
          ? ([[/e'/, 'string', '@escaped']] as [RegExp, string, string][])
          : []),
        ...['"', "'", '`'].flatMap(quoted),
        // eslint-disable-next-line regexp/no-super-linear-move -- lines over 20,000 characters are not coloured
        ...(reading.bracketedNames ? ([[/\[[^\]]*\]/, 'identifier']] as [RegExp, string][]) : []),
        ...(reading.dollarBodies
          ? ([
              // The body of a function, which begins on a line of its own or with a statement, is code.
              [
                /\$(\w*)\$(?=\s*(?:$|begin\b|declare\b|select\b|with\b|insert\b|update\b|delete\b))/,
                'string',
                '@body.$1',
              ],
              [/\$(\w*)\$/, 'string', '@dollar.$1'],
            ] as [RegExp, string, string][])
          : []),
        [/::/, 'delimiter'],
        [/:'?[a-z_]\w*'?|\$[a-z_]\w*|\$\d+/, 'variable'],
        [/\.[ \t]*[a-z_\u0080-\uffff][\w$\u0080-\uffff]*/, 'identifier'],
        [/0x[\da-f]+|(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?/, 'number'],
        [
          /[a-z_\u0080-\uffff][\w$\u0080-\uffff]*/,
          { cases: { '@words': 'keyword', '@default': 'identifier' } },
        ],
        [/[()[\]{}]/, '@brackets'],
        [/./, 'delimiter'],
      ],
      comment: [
        [/[^/*]+/, 'comment'],
        ...(reading.nestedComments
          ? ([[/\/\*/, 'comment', '@push']] as [RegExp, string, string][])
          : []),
        [/\*\//, 'comment', '@pop'],
        [/./, 'comment'],
      ],
      escaped: [
        [/(?:[^'\\]|\\.|'')+/, 'string'],
        [/'/, 'string', '@pop'],
        [/./, 'string'],
      ],
      ...Object.fromEntries(
        ['"', "'", '`'].map((quote) => {
          const token = quotesText(quote) ? 'string' : 'identifier'
          // In the RegExp this means a backslash with the character after it. Thus `'it\'s'` goes
          // on past its second quote, where the engine allows that.
          const escape = reading.backslashes.includes(quote) ? `|\\\\.` : ''
          // The backslash must be left out here, or it would be taken alone and the quote after it
          // would end the string. A doubled quote, as in `'it''s'`, stays inside in either case.
          const other = escape ? `[^${quote}\\\\]` : `[^${quote}]`
          return [
            `quoted.${nameOf(quote)}`,
            [
              [new RegExp(`(?:${other}|${quote}${quote}${escape})+`), token],
              [new RegExp(quote), token, '@pop'],
              [/./, token],
            ],
          ]
        }),
      ),
      body: [
        [
          /\$(\w*)\$/,
          { cases: { '$1==$S2': { token: 'string', next: '@pop' }, '@default': 'string' } },
        ],
        { include: '@code' },
      ],
      dollar: [
        [/[^$]+/, 'string'],
        [
          /\$(\w*)\$/,
          { cases: { '$1==$S2': { token: 'string', next: '@pop' }, '@default': 'string' } },
        ],
        [/./, 'string'],
      ],
    },
  }
}

/**
 * Names that can stand in a Monarch state, as `quoted.single`. The rule that enters a state and
 * the state itself must use the same one.
 */
const quoteNames: Record<string, string> = { '"': 'double', "'": 'single', '`': 'back' }

function nameOf(quote: string): string {
  return quoteNames[quote] ?? ''
}

function configurationOf(engine: SqlEngine): monaco.languages.LanguageConfiguration {
  const pairs = ['()', '[]', '{}', "''", '""', ...(engine === 'mysql' ? ['``'] : [])]
  const closing = pairs.map((pair) => ({ open: pair[0]!, close: pair[1]! }))
  // A line indents the next one when its last bracket stays open: `create table t (` does, `select
  // count(*)` does not, and `values (1), (` does. A line that begins with `)` moves back out.
  return {
    comments: { lineComment: '--', blockComment: ['/*', '*/'] },
    brackets: [
      ['(', ')'],
      ['[', ']'],
      ['{', '}'],
    ],
    // In a comment, Enter would take the added bracket out of it, into the statement.
    autoClosingPairs: closing.map((pair) => ({ ...pair, notIn: ['string', 'comment'] })),
    surroundingPairs: closing,
    wordPattern: /[A-Za-z_\u0080-\uffff][\w$\u0080-\uffff]*|\d+(?:\.\d+)?/,
    indentationRules: {
      increaseIndentPattern: /(?:^|\))[^()]*\([^)]*$/,
      decreaseIndentPattern: /^\s*\)/,
    },
  }
}
