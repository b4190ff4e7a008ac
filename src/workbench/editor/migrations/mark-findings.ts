// Marks in the text what the migration linter finds, while one writes. A long script is read after a pause and
// in slices, so that no key waits for it.

import { monaco } from '../monaco'
import { useSession } from '../../store/use-session'
import { checkLongMigration } from './check-migration'
import { checkOptions, learnLockTimeout, loadMissingColumns } from './check-options'
import { withFix, type LintFinding, type LintFix } from './finding'
import { replaceText } from '../replace-text'
import { marked } from './fix-at-caret'

const PAUSE_MS = 500
const MOST_MARKS = 300
const FIX_COMMAND = 'ketrel.fixMigration'
const REPLACED = 'replaced' // a text, since the stack of an error would keep the whole session in memory

/** Marks findings from now on. Returns a function that stops this. */
export function markFindings(editor: monaco.editor.IStandaloneCodeEditor): () => void {
  registerFixCommand()
  const marks = editor.createDecorationsCollection()
  let timer: ReturnType<typeof setTimeout> | undefined
  let running: AbortController | undefined
  const apply = (fix: LintFix) => replaceText(editor, withFix(editor.getValue(), fix))

  function checkSoon(pauseMs = PAUSE_MS): void {
    running?.abort(REPLACED)
    clearTimeout(timer)
    timer = setTimeout(() => void check(), pauseMs)
  }

  async function check(): Promise<void> {
    const model = editor.getModel()
    if (!model) return
    running = new AbortController()
    const { signal } = running
    if (checkOptions(useSession.getState())) await learnLockTimeout()
    const options = checkOptions(useSession.getState())
    const version = model.getVersionId()
    const result = options && (await checkLongMigration(model.getValue(), options, signal))
    if (signal.aborted || model.isDisposed() || editor.getModel() !== model) return
    const findings = result?.findings.slice(0, MOST_MARKS) ?? []
    marked.set(model, { version, findings, apply })
    marks.set(findings.map((finding, index) => decoration(model, finding, index)))
    if (result) loadMissingColumns(result)
  }

  const onText = editor.onDidChangeModelContent(() => checkSoon())
  const onModel = editor.onDidChangeModel(() => checkSoon(0))
  const unsubscribe = useSession.subscribe((session, before) => {
    const isOther =
      session.schema !== before.schema ||
      session.searchPath !== before.searchPath ||
      session.activeConfig !== before.activeConfig ||
      session.connectionState !== before.connectionState ||
      session.settings.migrationLintEnabled !== before.settings.migrationLintEnabled ||
      session.settings.migrationLintMinSeverity !== before.settings.migrationLintMinSeverity ||
      session.settings.migrationLintMuted !== before.settings.migrationLintMuted
    if (isOther) checkSoon()
  })
  checkSoon(0)

  return () => {
    running?.abort(REPLACED)
    clearTimeout(timer)
    onText.dispose()
    onModel.dispose()
    unsubscribe()
    marks.clear()
  }
}

function decoration(
  model: monaco.editor.ITextModel,
  finding: LintFinding,
  index: number,
): monaco.editor.IModelDeltaDecoration {
  const from = model.getPositionAt(finding.start)
  const to = model.getPositionAt(finding.end)
  // A clause of several lines is only marked in its first line.
  const end = to.lineNumber > from.lineNumber ? model.getLineMaxColumn(from.lineNumber) : to.column
  const isNote = finding.rule.severity === 'info'
  return {
    range: new monaco.Range(from.lineNumber, from.column, from.lineNumber, end),
    options: {
      className: isNote ? 'ketrel-note' : 'squiggly-warning',
      hoverMessage: {
        value: hoverText(finding, model, index),
        isTrusted: { enabledCommands: [FIX_COMMAND] },
      },
      stickiness: monaco.editor.TrackedRangeStickiness.NeverGrowsWhenTypingAtEdges,
    },
  }
}

function hoverText(
  { rule, message, fix }: LintFinding,
  model: monaco.editor.ITextModel,
  index: number,
): string {
  const text = `**${escapeMarkdown(rule.title)}**\n\n${escapeMarkdown(message)}`
  if (!fix) return text
  const place = encodeURIComponent(JSON.stringify([model.uri.toString(), index]))
  return `${text}\n\n[${escapeMarkdown(fix.label)}](command:${FIX_COMMAND}?${place})`
}

/** Escapes Markdown. The names of tables come from the script, and could otherwise become links. */
function escapeMarkdown(text: string): string {
  return text.replace(/[\\`*_{}[\]()<>#+\-.!|~&:$]/g, '\\$&')
}

let isRegistered = false

function registerFixCommand(): void {
  if (isRegistered) return
  isRegistered = true
  monaco.editor.registerCommand(FIX_COMMAND, (_accessor, uri: string, index: number) => {
    const model = monaco.editor.getModel(monaco.Uri.parse(uri))
    const found = model && marked.get(model)
    const fix = found?.findings[index]?.fix
    // Once the text has changed, the fix no longer fits. The next check finds it again.
    if (model && fix && found.version === model.getVersionId()) found.apply(fix)
  })
}
