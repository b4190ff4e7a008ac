// Offers completions for the open connection in every SQL editor.

import { engineCaps, type SqlEngine } from '../../shared/engines/engine-caps'
import { offeredSnippets } from './snippets/snippet-list'
import { schemaOfSql } from '../store/tables/schema-of-sql'
import { useSession } from '../store/use-session'
import { useWorkspace } from '../store/workspace/use-workspace'
import { bestMatches } from './completion/best-matches'
import { completeSql } from './completion/complete-sql'
import type { Suggestion, SuggestionKind } from './completion/suggestion-writer'
import { monaco } from './monaco'

const COLUMNS_PATIENCE_MS = 1_500
const LONG_TEXT = 50_000 // characters
const NEAR_LINES = 200
const NOT_WHOLE = '\u0001' // nobody types it, so no suggestion counts as a whole word
const OPENING_QUOTE = /^["`[]/

export function registerSqlCompletion(languageId: string, engine: SqlEngine): void {
  monaco.languages.registerCompletionItemProvider(languageId, {
    triggerCharacters: ['.', ':', '"', '`', ...(engine === 'sqlite' ? ['['] : [])],
    async provideCompletionItems(model, position, _context, token) {
      const lines = linesAround(model, position)
      const complete = () => completeWithin(model, lines, position, engine)
      let completions = complete()
      if (completions.schemasToLoad.length > 0) {
        const { ensureSchemaColumns } = useSession.getState()
        const loaded = Promise.all(completions.schemasToLoad.map(ensureSchemaColumns))
        await Promise.race([loaded, delay(COLUMNS_PATIENCE_MS)])
        if (token.isCancellationRequested) return { suggestions: [] }
        completions = complete()
      }
      const range = monaco.Range.fromPositions(
        model.getPositionAt(completions.start),
        model.getPositionAt(completions.end),
      )
      const typed = model.getValueInRange(
        range.setEndPosition(position.lineNumber, position.column),
      )
      const fitting = bestMatches(
        completions.suggestions,
        typed.replace(OPENING_QUOTE, ''),
        completions,
      )
      // An open list holds the arrow keys, which shall leave the line after a finished word. A name in other letters is none:
      // some engines would not find it.
      const [best] = fitting
      const written = model.getValueInRange(range)
      const isFinished =
        fitting.length === 1 &&
        (best!.insert === written ||
          (best!.kind === 'keyword' && best!.insert.toLowerCase() === written.toLowerCase()) ||
          (best!.kind === 'type' && best!.insert === written.toLowerCase())) // unlike ClickHouse's String
      if (isFinished) return { suggestions: [], incomplete: true }
      return {
        suggestions: fitting.map((suggestion, index) => itemOf(suggestion, index, range, typed)),
        incomplete: true,
      }
    },
  })
}

function completeWithin(
  model: monaco.editor.ITextModel,
  lines: monaco.Range,
  at: monaco.Position,
  engine: SqlEngine,
) {
  const session = useSession.getState()
  const { schema, currentSchema, settings } = session
  const before = model.getOffsetAt(lines.getStartPosition())
  const { start, end, ...completions } = completeSql({
    text: model.getValueInRange(lines),
    offset: model.getOffsetAt(at) - before,
    engine,
    schema: engineCaps(engine).sql ? schema : null,
    // The server goes on looking up plain names here, whichever schema the sidebar lists.
    currentSchema: schemaOfSql(session),
    listedSchema: currentSchema ?? undefined,
    snippets: offeredSnippets([...settings.snippets, ...sharedSnippets()]),
  })
  return { ...completions, start: before + start, end: before + end }
}

/** Returns the snippets of the open team workspace. */
function sharedSnippets() {
  return useWorkspace.getState().snapshot?.snippets ?? []
}

/**
 * Returns the lines to read: all of a short text, and of a long one those near the caret, since reading it
 * whole at each key would take too long.
 */
function linesAround(model: monaco.editor.ITextModel, { lineNumber }: monaco.Position) {
  const last = model.getLineCount()
  if (model.getValueLength() < LONG_TEXT) return model.getFullModelRange()
  const from = Math.max(1, lineNumber - NEAR_LINES)
  let start = from
  while (start > 1 && start < lineNumber && !/;\s*$/.test(model.getLineContent(start - 1))) start++
  const end = Math.min(last, lineNumber + NEAR_LINES)
  return new monaco.Range(start < lineNumber ? start : from, 1, end, model.getLineMaxColumn(end))
}

function itemOf(
  { label, name = label, kind, insert, detail, documentation, isSnippet }: Suggestion,
  index: number,
  range: monaco.IRange,
  typed: string,
): monaco.languages.CompletionItem {
  return {
    label: detail ? { label, description: detail } : label,
    kind: kinds[kind],
    insertText: insert,
    range,
    sortText: String(index).padStart(5, '0'),
    filterText: filterTextOf(name, typed),
    ...(documentation && { documentation }),
    ...(isSnippet && {
      insertTextRules: monaco.languages.CompletionItemInsertTextRule.InsertAsSnippet,
    }),
  }
}

/**
 * Returns the text that the editor compares with the typed letters. The editor prefers equal capitals and
 * whole words, and so would put a keyword before the columns. Written like this, all names that begin with
 * the letters keep our order.
 */
function filterTextOf(name: string, typed: string): string {
  const quote = OPENING_QUOTE.exec(typed)?.[0] ?? ''
  const letters = typed.slice(quote.length)
  const isBeginning = name.toLowerCase().startsWith(letters.toLowerCase())
  return `${quote}${isBeginning ? letters + name.slice(letters.length) : name}${NOT_WHOLE}`
}

const { CompletionItemKind } = monaco.languages

const kinds: Record<SuggestionKind, monaco.languages.CompletionItemKind> = {
  column: CompletionItemKind.Field,
  table: CompletionItemKind.Struct,
  view: CompletionItemKind.Interface,
  schema: CompletionItemKind.Module,
  function: CompletionItemKind.Function,
  keyword: CompletionItemKind.Keyword,
  type: CompletionItemKind.TypeParameter,
  snippet: CompletionItemKind.Snippet,
  variable: CompletionItemKind.Variable,
}

function delay(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms))
}
