// The connection that is being added or changed, and how it is tested, saved and opened.
//
// This state lives outside the screen, so that nothing typed is lost when the user looks at another screen or
// another connection.

import { opensFile } from '../../shared/engines/engine-facts'
import { connectionLabel } from '../store/presentation/connection-label'
import type { ConnectionTestOutcome } from '../store/session/connection'
import { create } from 'zustand'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { watchHand } from '../base/hand-rests'
import { ipc } from '../base/ipc'
import { errorText } from '../../shared/errors/error-text'
import type { Session } from '../store/session/session'
import { useSession } from '../store/use-session'
import { useUpdateToasts } from '../store/use-update-toasts'
import { formFromConnection, newConnectionForm, type ConnectionForm } from './connection-form'
import { withAddressRead } from './fill-from-url'
import { formProblems } from './form-problems'
import { connectionFromForm, settingsFromForm, tunnelFromForm } from './read-connection-form'
import { storedSecrets } from './stored-secrets'
import { useConnectionDraft } from '../store/workspace/use-connection-draft'

export interface EditedConnection {
  readonly form: ConnectionForm
  readonly untouched: ConnectionForm // as it was opened or last saved
  readonly saved: ConnectionConfig | null // null while it is new
  readonly isPrefilled: boolean // new, and filled in from a link or a file
}

export interface ConnectionEditor extends EditedConnection {
  readonly checked: 'all' | ReadonlySet<string> // ids of fields whose problems may be shown
  readonly activity: 'idle' | 'testing' | 'saving' | 'connecting'
  readonly report: ConnectionReport | null
}

/** How the last test, save or connect went. */
export interface ConnectionReport extends ConnectionTestOutcome {
  readonly ms?: number
  readonly form: ConnectionForm // what was tried
}

const NEW = 'new'
const idle = { checked: new Set<string>(), activity: 'idle', report: null } as const

export const useConnectionEditor = create<ConnectionEditor>()(() => ({
  ...newConnection(),
  ...idle,
}))

const { getState, setState } = useConnectionEditor

useConnectionEditor.subscribe((editor) => {
  useConnectionDraft.setState({ isFormChanged: hasChanges(editor) })
})
const setAside = new Map<string, ConnectionForm>() // forms with unsaved changes that the user has left
let newestRun = 0
let handRests = watchHand() // since the last test, save or connect began, or the form was opened
let triedBeforeSave: Session['tried'] = null // a connect from before the last save, whose failure no longer counts

// Connects may also come from the list beside the form, or have waited for staged edits.
useSession.subscribe(({ connectionState }, before) => {
  const isStart = connectionState === 'connecting' && before.connectionState !== 'connecting'
  if (isStart && getState().activity === 'idle') handRests = watchHand()
  if (before.connectionState === 'connecting' && connectionState === 'error') reportFailedConnect()
})

/** Shows the connection that the session store wants edited; null begins a new one. */
export function openEditor(config: ConnectionConfig | null): void {
  keepChanges()
  newestRun++
  const opened = config ? openedConnection(config) : newConnection()
  const kept = opened.isPrefilled ? undefined : setAside.get(keyOf(opened))
  handRests = watchHand()
  setState({ ...opened, ...(kept && { form: kept }), ...idle })
  reportFailedConnect()
}

/**
 * Changes the form. A test result stays in view while the user mends what it found, unless the engine
 * changes.
 */
export function changeForm(change: (form: ConnectionForm) => ConnectionForm): void {
  const { report, form: before } = getState()
  const form = change(before)
  const stays = report && isOfTest(report) && report.form.engine === form.engine
  setState({ form, report: stays ? report : null })
}

/** Fills in the form when a whole address was typed as the host, with a password that anybody could read there. */
export function readAddress(): void {
  const { form } = getState()
  const read = withAddressRead(form)
  if (read !== form) changeForm(() => read)
}

/** Whether a report may still lead to the field at fault. Otherwise the user is typing elsewhere by now. */
export function mayLeadToField(): boolean {
  return handRests()
}

/** To be called when the user has answered a question of the server, and waits for the report again. */
export function noteAnswer(): void {
  handRests = watchHand()
}

/** Whether the report is about a test, and not about a failed save or choice of a file. */
export function isOfTest({ ms, diagnosis }: ConnectionReport): boolean {
  return ms !== undefined || diagnosis !== undefined
}

export function showProblemsOf(elementId: string): void {
  setState(({ checked }) => ({
    checked: checked === 'all' ? checked : new Set([...checked, elementId]),
  }))
}

export function hasChanges({ form, untouched }: EditedConnection): boolean {
  return form !== untouched && JSON.stringify(form) !== JSON.stringify(untouched)
}

export function discardChanges(): void {
  newestRun++
  forgetSetAside()
  setState(({ untouched }) => ({ form: untouched, ...idle }))
}

/** Forgets a connection that was deleted. */
export function forgetConnection(id: string): void {
  setAside.delete(id)
  if (getState().saved?.id === id) setState({ ...newConnection(), ...idle })
}

export async function testConnection(): Promise<void> {
  await run('testing', test)
}

export async function saveConnection(): Promise<void> {
  await run('saving', async (form, isOver) => {
    const failure = (await storeSettings(form)) ?? (await storeConnection(form))
    if (failure !== null && !isOver()) reportFailure(failure)
  })
}

/**
 * Tests the way to a server, then saves and opens the connection. Until the test succeeds, a wrong password
 * replaces no stored one and the session in use goes on. A connection that cannot be saved, for want of a
 * keyring or of room, is opened all the same.
 */
export async function connect(): Promise<void> {
  await run('connecting', async (form, isOver) => {
    if (!opensFile(form.engine) && !(await test(form, isOver, { connects: true }))) return
    const unprotected = await storeSettings(form)
    if (isOver()) return
    if (unprotected !== null) return reportFailure(unprotected)

    const { saved, untouched } = getState()
    const unsaved = await storeConnection(form)
    if (isOver()) return
    const isSaved = unsaved === null || (saved !== null && form === untouched)
    if (isSaved) return connectAndLeave(form.id)
    const config = connectionFromForm(form, useSession.getState().savedConnections)
    const { presentationMode } = useSession.getState().settings
    const title = `${connectionLabel(presentationMode, config)} was not saved`
    useUpdateToasts
      .getState()
      .push({ id: form.id, tone: 'warn', title, detail: unsaved, actions: [] })
    await useSession.getState().connect(config)
  })
}

/**
 * Opens a connection for the user, who leaves this screen for it. A new session closes the screen as it begins. A lost one
 * that goes on does not, since it may come back by itself while somebody fills in the form.
 */
export async function connectAndLeave(id: string): Promise<void> {
  const { isLostScreenKept, activeConfig: lost, connectSaved } = useSession.getState()
  await connectSaved(id)
  const { connectionState, activeConfig, canvasMode, setCanvasMode } = useSession.getState()
  const goesOn = isLostScreenKept && connectionState === 'connected' && activeConfig === lost
  if (goesOn && canvasMode === 'connections') setCanvasMode('database')
}

/** Cancels the test, save or connect that is under way. */
export function cancel(): void {
  newestRun++
  const { activity } = getState()
  setState({ activity: 'idle' })
  if (activity === 'connecting') void useSession.getState().stopConnect()
}

export function reportFailure(message: string): void {
  setState(({ form }) => ({ report: { ok: false, message, form } }))
}

type Step = (form: ConnectionForm, isOver: () => boolean) => Promise<unknown>

/** Runs a step with the form as it is now, whatever is typed meanwhile. A form with problems is not run. */
async function run(activity: ConnectionEditor['activity'], step: Step): Promise<void> {
  readAddress()
  const { form, saved } = getState()
  setState({ checked: 'all' })
  const stored = storedSecrets(form, saved, useSession.getState().settings)
  if (formProblems(form, stored).size > 0) return

  handRests = watchHand()
  const number = ++newestRun
  const isOver = () => number !== newestRun
  setState({ activity, report: null })
  await step(form, isOver)
  if (!isOver()) setState({ activity: 'idle' })
}

async function test(
  form: ConnectionForm,
  isOver: () => boolean,
  { connects = false } = {},
): Promise<boolean> {
  const start = performance.now()
  const outcome = await useSession
    .getState()
    .testConnection(connectionFromForm(form), tunnelFromForm(form), { connects })
  if (isOver()) return false
  if (connects && outcome.ok) return true // what comes next says more
  setState({ report: { ...outcome, ms: performance.now() - start, form } })
  return outcome.ok
}

/**
 * Stores the tunnel and the safety settings. This happens before the connection is stored, so that it never
 * exists without them. Returns what went wrong, or null.
 */
async function storeSettings(form: ConnectionForm): Promise<string | null> {
  const { settings, updateSettings } = useSession.getState()
  const tunnelChanged = JSON.stringify(form.ssh) !== JSON.stringify(getState().untouched.ssh)
  const patch = settingsFromForm(form, settings, tunnelChanged)
  if (Object.keys(patch).length === 0) return null
  return updateSettings(patch)
}

/** Stores the connection. Returns what went wrong, or null. */
async function storeConnection(form: ConnectionForm): Promise<string | null> {
  try {
    const { savedConnections, saveConnectionOnly } = useSession.getState()
    await saveConnectionOnly(connectionFromForm(form, savedConnections))
    takeAsSaved(form, await ipc.vault.getConfig(form.id))
    return null
  } catch (error) {
    return errorText(error)
  }
}

/** Shows why a connect failed, if it was the connection in the form. */
function reportFailedConnect(): void {
  const { connectionState, tried, connectionError, connectionDiagnosis } = useSession.getState()
  const { saved, untouched, form } = getState()
  if (connectionState !== 'error' || tried?.id !== form.id || tried === triedBeforeSave) return
  const diagnosis = connectionDiagnosis ?? undefined
  const message = connectionError ?? 'The connection failed.'
  setState({ report: { ok: false, message, diagnosis, form: saved ? untouched : form } })
}

/** Marks the form as saved. What was typed meanwhile stays, and the stored secrets leave the page. */
function takeAsSaved(stored: ConnectionForm, config: ConnectionConfig | null): void {
  if (useConnectionDraft.getState().draftId === stored.id) {
    useConnectionDraft.getState().setDraft(null)
  }
  forgetSetAside()
  setAside.delete(stored.id)
  const { tried } = useSession.getState()
  if (tried?.id === stored.id) triedBeforeSave = tried
  if (!config || getState().form.id !== stored.id) return
  const fresh = formFromConnection(config, useSession.getState().settings)
  setState(({ form }) => ({
    form: form === stored ? fresh : form,
    untouched: fresh,
    saved: config,
    isPrefilled: false,
  }))
}

function keepChanges(): void {
  const key = keyOf(getState())
  if (hasChanges(getState())) setAside.set(key, getState().form)
  else forgetSetAside()
}

/**
 * Forgets the changes that were set aside for this form. One filled in by a link has none: those under its
 * key belong to the new connection that the user was typing before.
 */
function forgetSetAside(): void {
  if (!getState().isPrefilled) setAside.delete(keyOf(getState()))
}

function keyOf({ saved, form }: Pick<EditedConnection, 'saved' | 'form'>): string {
  return saved ? form.id : NEW
}

function newConnection(): EditedConnection {
  const form = newConnectionForm()
  return { form, untouched: form, saved: null, isPrefilled: false }
}

function openedConnection(config: ConnectionConfig): EditedConnection {
  const isPrefilled = useConnectionDraft.getState().draftId === config.id
  const form = formFromConnection(config, useSession.getState().settings)
  return { form, untouched: form, saved: isPrefilled ? null : config, isPrefilled }
}
