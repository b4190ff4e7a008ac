// The form in which a connection is added or changed.

import { Copy, Trash2, X } from 'lucide-react'
import {
  useEffect,
  useEffectEvent,
  useMemo,
  type FormEvent,
  type KeyboardEvent,
  type ReactNode,
} from 'react'
import { flushSync } from 'react-dom'
import { opensFile } from '../../shared/engines/engine-facts'
import { useConnectionLabel } from '../store/presentation/connection-label'
import type { Session } from '../store/session/session'
import { useSession } from '../store/use-session'
import { Button } from '../ui/button'
import { takeIdleFocus } from '../ui/focus-work'
import { IconButton } from '../ui/icon-button'
import { Spinner } from '../ui/spinner'
import { Tag } from '../ui/tag'
import { ViewTitle } from '../ui/view-title'
import { ViewToolbar } from '../ui/view-toolbar'
import { ConnectionReportPanel } from './connection-report'
import { withEngine } from './connection-form'
import { ConnectionUrlField } from './connection-url-field'
import { diagnosedElementId } from './diagnosed-element-id'
import { diagnosisFix } from './diagnosis-fix'
import { EnginePicker } from './engine-picker'
import { fieldElementId } from './field-element-id'
import { focusElement } from './focus-field'
import { FileSection } from './file-section'
import { filledFromUrl, isConnectionUrl } from './fill-from-url'
import { formProblems, type FormProblem } from './form-problems'
import { FormViewContext, type FormView } from './form-view'
import { IdentitySection } from './identity-section'
import { SafetySection } from './safety-section'
import { SecuritySection } from './security-section'
import { ServerSection } from './server-section'
import { storedSecrets } from './stored-secrets'
import {
  cancel,
  changeForm,
  connect,
  discardChanges,
  hasChanges,
  mayLeadToField,
  reportFailure,
  saveConnection,
  showProblemsOf,
  testConnection,
  useConnectionEditor,
  type ConnectionEditor as Editor,
} from './use-connection-editor'
import { errorText } from '../../shared/errors/error-text'

/**
 * Form, report and activity live in the editor store; this component draws them and starts the
 * actions. The sections get the form and its visible problems through `FormViewContext`, while the
 * toolbar and the footer take the editor as a prop.
 */
export function ConnectionEditor() {
  const editor = useConnectionEditor()
  const { form, isPrefilled, activity } = editor
  const view = useFormView(editor)
  useFocusOnFailure(editor)
  // Runs once, when the editor appears, so it reads the store directly instead of depending on the
  // render's values. A saved connection merely takes a focus that is idle, whereas a new one puts
  // the user straight into the first field.
  useEffect(() => {
    const { saved } = useConnectionEditor.getState()
    if (saved) takeIdleFocus(document.getElementById(firstFieldId()))
    else focusElement(firstFieldId())
    document.addEventListener('paste', takeUrl) // also when no field has the focus
    // Without this, pasting a URL after the editor has closed would still change its form.
    return () => document.removeEventListener('paste', takeUrl)
  }, [])

  /** Starts a test, save or connect, and moves the focus to the first field with a problem. */
  function start(action: () => Promise<void>) {
    // The footer's buttons are only marked as disabled and still receive clicks, so this check is
    // what stops a second action from starting while one runs.
    if (activity !== 'idle') return
    // `all` also holds problems that are not shown yet, so the focus can go to a field the user
    // has never visited. A Map keeps its order of insertion, which makes the first key the first
    // problem that `formProblems` reported.
    const [firstProblem] = view.all.keys()
    // Not awaited, so that the focus moves at once and not when the server has answered.
    void action()
    focusElement(firstProblem)
  }

  // Pressing Enter in a field gets here too, and the Connect button stays clickable while it looks
  // disabled. The check for an attempt already under way therefore has to be made here as well, on
  // the session as it is now.
  function submit(event: FormEvent) {
    event.preventDefault()
    if (!isOpening(useSession.getState(), editor.form.id)) start(connect)
  }

  return (
    <FormViewContext value={view}>
      <Toolbar editor={editor} />
      <form
        noValidate
        onSubmit={submit}
        onBlur={({ target }) => target.id && showProblemsOf(target.id)}
        onKeyDown={leaveField}
        className="@container flex min-h-0 flex-1 flex-col"
      >
        <div className="flex min-h-0 flex-1 [scrollbar-gutter:stable] flex-col items-center gap-6 overflow-auto px-8 py-5 @max-[1039px]:has-data-report:scroll-pb-68 @min-[1040px]:flex-row @min-[1040px]:items-start @min-[1040px]:justify-center @min-[1040px]:gap-14">
          <div className="w-full max-w-143 min-w-0 shrink-0 @min-[1040px]:shrink">
            {!isPrefilled && (
              <EnginePicker
                value={form.engine}
                onChange={(engine) => changeForm((to) => withEngine(to, engine))}
              />
            )}
            <Section>
              <IdentitySection />
            </Section>
            <Section>{opensFile(form.engine) ? <FileSection /> : <ServerSection />}</Section>
            {!opensFile(form.engine) && (
              <Section>
                <SecuritySection />
              </Section>
            )}
            <Section>
              <SafetySection />
            </Section>
          </div>
          {/* Without room beside the form, the URL goes below it and the test covers its foot. */}
          <aside className="sticky top-0 contents w-93 shrink-0 flex-col gap-6 @min-[1040px]:flex">
            <ConnectionReportPanel />
            {!opensFile(form.engine) && <ConnectionUrlField />}
          </aside>
        </div>
        <Actions
          editor={editor}
          onTest={() => start(testConnection)}
          onSave={() => start(saveConnection)}
        />
      </form>
    </FormViewContext>
  )
}

function Section({ children }: { children: ReactNode }) {
  return (
    <section className="flex flex-col gap-2.5 not-first-of-type:mt-4.5 not-first-of-type:border-t not-first-of-type:border-line-soft not-first-of-type:pt-4.5">
      {children}
    </section>
  )
}

/**
 * Reads the store and not a render's form, so it is also right directly after a change. For an
 * engine that opens a file the first field is the database, for the others the host.
 */
function firstFieldId(): string {
  const { engine } = useConnectionEditor.getState().form
  return fieldElementId(opensFile(engine) ? 'database' : 'host', engine)!
}

function startOver(): void {
  flushSync(discardChanges) // takes its button away, and brings the text that is selected next
  // The id is looked up after discarding, since that may have brought back another engine with
  // another first field.
  focusElement(firstFieldId())
}

function Toolbar({ editor }: { editor: Editor }) {
  const { saved, form } = editor
  const tag = useSession((session) => session.settings.connectionTags[form.id])
  const closeDialog = useSession((session) => session.closeDialog)
  const duplicateSaved = useSession((session) => session.duplicateSaved)
  const editConnection = useSession((session) => session.editConnection)
  const changed = hasChanges(editor)
  const labelOf = useConnectionLabel()

  // The copy has to exist before it can be edited, as the editor is opened by its id. A failure in
  // either step is reported in the editor that is still open.
  async function duplicate(id: string) {
    try {
      const copy = await duplicateSaved(id)
      await editConnection(copy.id)
    } catch (error) {
      reportFailure(errorText(error))
    }
  }

  return (
    <ViewToolbar>
      <ViewTitle title={saved ? labelOf(saved) : 'New connection'} />
      {saved && tag && <Tag tag={tag} />}
      {changed && <span className="text-12 text-fg-2">{saved ? 'Changed' : 'Not saved'}</span>}
      <span className="flex-1" />
      {changed && (
        <Button type="button" variant="ghost" size="sm" onClick={startOver}>
          {saved ? 'Discard changes' : 'Start over'}
        </Button>
      )}
      {saved && (
        <IconButton label="Duplicate" variant="plain" onClick={() => void duplicate(saved.id)}>
          <Copy />
        </IconButton>
      )}
      <IconButton label="Close" title="Close (Esc)" variant="plain" onClick={closeDialog}>
        <X />
      </IconButton>
    </ViewToolbar>
  )
}

/**
 * Cancel is offered during a test or a connect, but not during a save. Test and Save look disabled
 * while the editor is busy; Connect does so also while the session is opening this same
 * connection.
 */
function Actions({
  editor,
  onTest,
  onSave,
}: {
  editor: Editor
  onTest: () => void
  onSave: () => void
}) {
  const { form, saved, activity } = editor
  const requestDelete = useSession((session) => session.requestDeleteConnection)
  const isOpened = useSession((session) => isOpening(session, form.id)) // from elsewhere, unless we are busy
  const isBusy = activity !== 'idle'
  // `aria-disabled` in place of `disabled`, which would drop the keyboard's focus.
  const waiting = (waits: boolean) =>
    waits && { 'aria-disabled': true, className: 'cursor-not-allowed opacity-40' }
  return (
    <footer className="flex h-13 shrink-0 items-center gap-2 border-t border-line bg-surface px-4">
      {saved && (
        <Button type="button" variant="ghost" onClick={() => requestDelete(saved.id)}>
          <Trash2 /> Delete…
        </Button>
      )}
      <span className="flex-1" />
      {isBusy && activity !== 'saving' && (
        <Button type="button" variant="ghost" onClick={cancel}>
          Cancel
        </Button>
      )}
      <Button type="button" {...waiting(isBusy)} onClick={onTest}>
        {activity === 'testing' && <Spinner />} Test connection
      </Button>
      <Button type="button" {...waiting(isBusy)} onClick={onSave}>
        Save
      </Button>
      <Button
        type="submit"
        variant="primary"
        {...waiting(isBusy || isOpened)}
        title={isOpened && !isBusy ? 'This connection is being opened' : undefined}
      >
        {activity === 'connecting' && <Spinner />} Connect
      </Button>
    </footer>
  )
}

/**
 * Both parts are needed: an attempt to open another connection must not block this form, and
 * `tried` by itself doesn't say that the attempt is still running.
 */
function isOpening({ connectionState, tried }: Session, id: string): boolean {
  return connectionState === 'connecting' && tried?.id === id
}

/** The problems of the form, and those among them that the user may see by now. */
function useFormView({
  form,
  saved,
  checked,
  report,
}: Editor): FormView & { all: FormView['problems'] } {
  // The settings are an input of `storedSecrets`, so a change to them has to rebuild the view as
  // well.
  const settings = useSession((session) => session.settings)
  return useMemo(() => {
    const stored = storedSecrets(form, saved, settings)
    const all = formProblems(form, stored)
    // `checked` is either the word 'all' or a set of element ids. A problem left out here stays in
    // `all`, so `start` can still move the focus to it.
    const shown = [...all].filter(([id]) => checked === 'all' || checked.has(id))
    // What the server said about a field is shown until the form changes.
    const said = report?.form === form ? serverProblem(report) : []
    // Later entries win in a Map. If the server and the form both complain about one field, the
    // form's own message is shown, though the field keeps the early place that the server's entry
    // gave it.
    return { form, saved, stored, all, problems: new Map([...said, ...shown]) }
  }, [form, saved, checked, report, settings])
}

function serverProblem({
  diagnosis,
  form,
}: NonNullable<Editor['report']>): [string, FormProblem][] {
  // A report can lack a diagnosis, and a diagnosis can point to no field. Both leave `id` empty
  // and add no message to the form.
  const id = diagnosis && diagnosedElementId(diagnosis, form)
  if (!id) return []
  const fix = diagnosisFix(diagnosis, form)
  // A list of one pair, ready to be spread into the Map of problems. The `fix` key is left out
  // entirely when there is none.
  return [[id, { message: `${diagnosis.title}.`, ...(fix && { fix }) }]]
}

/** Focuses the field that made a test fail, unless the user has gone on meanwhile. */
function useFocusOnFailure({ report, form }: Editor): void {
  // An effect event sees the latest form without making it a dependency, so typing does not set
  // off the effect.
  const focusField = useEffectEvent(() => {
    // The form must still be the one that was tested. Otherwise the focus would jump away from a
    // user who is already changing something.
    if (report?.form !== form || !report.diagnosis || !mayLeadToField()) return
    focusElement(diagnosedElementId(report.diagnosis, form))
  })
  // Depends on the report object and not on its contents, so a second test that fails in the same
  // way moves the focus again.
  useEffect(() => focusField(), [report])
}

/** Escape leaves the field first, and the screen when it is pressed again. */
function leaveField({ key, target }: KeyboardEvent): void {
  const isField = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement
  // Blurring also triggers the form's `onBlur`, which brings up the problems of the field just
  // left. With the focus gone, the next Escape no longer has a field as its target and is left to
  // others.
  if (key === 'Escape' && isField) target.blur()
}

/** A URL that is pasted into a field is meant for all of them, unless that field holds URLs itself. */
function takeUrl(event: ClipboardEvent): void {
  const text = event.clipboardData?.getData('text/plain') ?? ''
  // `closest` looks at the target and its ancestors, so a paste anywhere inside a modal is left
  // alone. So is one into a textarea or the nodes field, where a URL can be the value itself.
  const isForField =
    event.target instanceof Element && event.target.closest('[data-modal], textarea, #conn-nodes')
  if (isForField || !isConnectionUrl(text)) return
  // Comes before the URL is read, so that its raw text does not land in the focused field, not
  // even when reading it fails.
  event.preventDefault()
  try {
    // `filledFromUrl` gets the present form, so the URL is worked into it. If the URL can't be
    // used, the error is shown as a failure in the editor.
    changeForm((form) => filledFromUrl(form, text))
  } catch (error) {
    reportFailure(errorText(error))
  }
}
