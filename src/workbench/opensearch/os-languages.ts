// The two languages of the OpenSearch editors, with their colours and completions.

import { monaco } from '../editor/monaco'
import { KEYWORDS, osCompletions, type OsEditorLanguage } from './os-completions'

/**
 * Takes -12, 3.5 and 6.02e23 as one token each. It has to stand above languageIds, which builds
 * the token rules while the module loads.
 */
const NUMBER = /-?\d+(?:\.\d+)?(?:[eE][+-]?\d+)?/

/**
 * Held weakly by the box, so an entry needs no removal when its editor goes. Null is a value of
 * its own here and differs from a missing entry.
 */
const fieldsByEditor = new WeakMap<Element, readonly string[] | null>()

/** Offers these fields as completions in one code editor. `box` is the element around it. */
export function offerFields(box: Element, fields: readonly string[] | null): void {
  fieldsByEditor.set(box, fields)
}

/**
 * Filled while the module loads, so each language is registered once, before an editor can ask for
 * its id.
 */
export const languageIds: Readonly<Record<OsEditorLanguage, string>> = {
  json: register('json', 'opensearch-dsl', { triggers: ['"'], quotes: ['"'] }),
  sql: register('sql', 'opensearch-sql', { triggers: [' ', '.'], quotes: ['"', "'", '`'] }),
}

function register(
  language: OsEditorLanguage,
  id: string,
  { triggers, quotes }: { triggers: string[]; quotes: string[] },
): string {
  monaco.languages.register({ id })
  monaco.languages.setMonarchTokensProvider(id, language === 'json' ? jsonTokens() : sqlTokens())
  monaco.languages.setLanguageConfiguration(id, {
    brackets: [
      ['{', '}'],
      ['[', ']'],
      ['(', ')'],
    ],
    autoClosingPairs: ['{}', '[]', '()', ...quotes.map((quote) => quote + quote)].map((pair) => ({
      open: pair[0]!,
      close: pair[1]!,
      notIn: ['string'],
    })),
    ...(language === 'sql' && { comments: { lineComment: '--', blockComment: ['/*', '*/'] } }),
    wordPattern: /[\w@.*-]+/, // a whole field path, and the name of an index
  })
  // One provider serves all editors of a language, so the fields are looked up by model at each
  // request and not bound here.
  monaco.languages.registerCompletionItemProvider(id, {
    triggerCharacters: triggers,
    provideCompletionItems(model, position) {
      // The range ends at the caret and begins where the word does. As wordPattern includes dots,
      // "user.na" is one word, and choosing "user.name" replaces all of it and does not append to
      // the part after the dot.
      const { startColumn, endColumn } = model.getWordUntilPosition(position)
      const { lineNumber } = position
      const range = new monaco.Range(lineNumber, startColumn, lineNumber, endColumn)
      const { Field, Keyword } = monaco.languages.CompletionItemKind
      const fields = fieldsIn(model)
      // Null holds back the keywords too, whereas an empty list would still offer them.
      if (fields === null) return { suggestions: [] }
      // Monaco orders suggestions by sortText as text. Padding keeps the order of osCompletions,
      // fields first: "00002" comes before "00010", while "2" would come after "10".
      return {
        suggestions: osCompletions(language, fields).map(({ label, isField }, index) => ({
          label: isField ? { label, description: 'field' } : label,
          kind: isField ? Field : Keyword,
          insertText: label,
          range,
          sortText: String(index).padStart(5, '0'),
        })),
      }
    },
  })
  return id
}

/** Returns the fields that an editor offers. Several of one language may be on the screen, each with its own index. */
function fieldsIn(model: monaco.editor.ITextModel): readonly string[] | null {
  // A model does not know its editor, so the one showing it is searched for, and its box leads to
  // the fields. If no editor or no entry is found, the list is empty and only keywords are
  // offered.
  const editor = monaco.editor.getEditors().find((shown) => shown.getModel() === model)
  const box = editor?.getContainerDomNode().parentElement
  const fields = box ? fieldsByEditor.get(box) : undefined
  return fields === undefined ? [] : fields
}

/**
 * The rules are tried in order: a string followed by a colon is a key, and has to be tested before
 * the rule for any string. That second rule does without the closing quote, so a string is
 * coloured while it is still being typed.
 */
function jsonTokens(): monaco.languages.IMonarchLanguage {
  return {
    defaultToken: '',
    tokenizer: {
      root: [
        [/"(?:[^"\\]|\\.)*"(?=\s*:)/, 'identifier'],
        [/"(?:[^"\\]|\\.)*"?/, 'string'],
        [/\b(?:true|false|null)\b/, 'keyword'],
        [NUMBER, 'number'],
        [/[{}[\]]/, '@brackets'],
      ],
    },
  }
}

/**
 * Keywords of several words are split, because the rule for names matches one word at a time:
 * "GROUP BY" gives "group" and "by". They are in lower case to go with ignoreCase. A block comment
 * is a state of its own, which lasts across lines until its end mark.
 */
function sqlTokens(): monaco.languages.IMonarchLanguage {
  return {
    ignoreCase: true,
    defaultToken: '',
    words: KEYWORDS.sql.flatMap((phrase) => phrase.toLowerCase().split(' ')),
    tokenizer: {
      root: [
        [/--.*/, 'comment'],
        [/\/\*/, 'comment', '@comment'],
        [/'(?:[^'\\]|\\.|'')*'?/, 'string'],
        [/"(?:[^"\\]|\\.)*"?/, 'string'],
        [/`[^`]*`?/, 'identifier'],
        [/[a-z_@][\w@.]*/, { cases: { '@words': 'keyword', '@default': 'identifier' } }],
        [NUMBER, 'number'],
        [/[()[\]]/, '@brackets'],
      ],
      comment: [
        [/[^*]+/, 'comment'],
        [/\*\//, 'comment', '@pop'],
        [/\*/, 'comment'],
      ],
    },
  }
}
