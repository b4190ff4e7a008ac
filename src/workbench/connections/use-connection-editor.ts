// The connection that is being added or changed, and what becomes of it: tested, saved, connected.
//
// It lives beside the screen and not in it, so that a look at another screen or another connection loses
// nothing that was typed.

import { create } from 'zustand'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { ipc } from '../ipc'
import { errorText } from '../store/error-text'
import type { ConnectionTestOutcome } from '../store/session'
import { useSession } from '../store/use-session'
import { formFromConnection, newConnectionForm, type ConnectionForm } from './connection-form'
import { opensFile } from './field-element-id'
import { formProblems } from './form-problems'
import { connectionFromForm, settingsFromForm, tunnelFromForm } from './read-connection-form'
import { storedSecrets } from './stored-secrets'
import { useConnectionDraft } from './use-connection-draft'

export interface EditedConnection {
  readonly form: ConnectionForm
  readonly untouched: ConnectionForm // as it was opened or last saved
  readonly saved: ConnectionConfig | null // null while it is new
  readonly isPrefilled: boolean // new, but its engine is given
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
const setAside = new Map<string, ConnectionForm>() // changed, not saved, and left
let newestRun = 0

/** Shows the connection that the session store wants edited; null begins a new one. */
export function openEditor(config: ConnectionConfig | null): void {
  keepChanges()
  newestRun++
  const opened = config ? openedConnection(config) : newConnection()
  const kept = opened.isPrefilled ? undefined : setAside.get(keyOf(opened))
  setState({ ...opened, ...(kept && { form: kept }), ...idle })
}

export function changeForm(change: (form: ConnectionForm) => ConnectionForm): void {
  setState(({ form }) => ({ form: change(form) }))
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
  setAside.delete(keyOf(getState()))
  setState(({ untouched }) => ({ form: untouched, ...idle }))
}

/** After it was deleted. */
export function forgetConnection(id: string): void {
  setAside.delete(id)
  if (getState().saved?.id === id) setState({ ...newConnection(), ...idle })
}

export async function testConnection(): Promise<void> {
  await run('testing', test)
}

export async function saveConnection(): Promise<void> {
  await run('saving', store)
}

/**
 * The way to the server is tried first. Until it is open, a wrong password replaces no stored one and the
 * session in use goes on.
 */
export async function connect(): Promise<void> {
  await run('connecting', async (form, isOver) => {
    const isOpen = opensFile(form.engine) || (await test(form, isOver))
    if (!isOpen || !(await store(form, isOver)) || isOver()) return
    await useSession.getState().connectSaved(form.id)
    if (!isOver()) reportFailedConnect()
  })
}

/** Gives up what is under way. */
export function cancel(): void {
  newestRun++
  const { activity } = getState()
  setState({ activity: 'idle' })
  const { connectionState, disconnect } = useSession.getState()
  if (activity === 'connecting' && connectionState === 'connecting') void disconnect()
}

export function reportFailure(message: string): void {
  setState(({ form }) => ({ report: { ok: false, message, form } }))
}

type Step = (form: ConnectionForm, isOver: () => boolean) => Promise<unknown>

/** The form goes through all steps as it was at the start, whatever is typed meanwhile. */
async function run(activity: ConnectionEditor['activity'], step: Step): Promise<void> {
  const { form, saved } = getState()
  setState({ checked: 'all' })
  const stored = storedSecrets(form, saved, useSession.getState().settings)
  if (formProblems(form, stored).size > 0) return

  const number = ++newestRun
  const isOver = () => number !== newestRun
  setState({ activity, report: null })
  await step(form, isOver)
  if (!isOver()) setState({ activity: 'idle' })
}

async function test(form: ConnectionForm, isOver: () => boolean): Promise<boolean> {
  const start = performance.now()
  const outcome = await useSession
    .getState()
    .testConnection(connectionFromForm(form), tunnelFromForm(form))
  if (isOver()) return false
  setState({ report: { ...outcome, ms: performance.now() - start, form } })
  return outcome.ok
}

async function store(form: ConnectionForm, isOver: () => boolean): Promise<boolean> {
  const { settings, updateSettings, saveConnectionOnly } = useSession.getState()
  const fail = (message: string) => {
    if (!isOver()) reportFailure(message)
    return false
  }
  try {
    // First, so that no connection is ever without the protection that was chosen for it.
    const tunnelChanged = JSON.stringify(form.ssh) !== JSON.stringify(getState().untouched.ssh)
    const patch = settingsFromForm(form, settings, tunnelChanged)
    const failure = Object.keys(patch).length > 0 ? await updateSettings(patch) : null
    if (failure !== null) return fail(failure)
    await saveConnectionOnly(connectionFromForm(form))
    takeAsSaved(form, await ipc.vault.getConfig(form.id))
    return true
  } catch (error) {
    return fail(errorText(error))
  }
}

function reportFailedConnect(): void {
  const { connectionState, connectionActionGate, connectionError, connectionDiagnosis } =
    useSession.getState()
  if (connectionState !== 'error' || connectionActionGate) return // it waits for staged edits
  const diagnosis = connectionDiagnosis ?? undefined
  const message = connectionError ?? 'The connection failed.'
  setState(({ form }) => ({ report: { ok: false, message, diagnosis, form } }))
}

/** What was typed meanwhile stays. The secrets that were stored leave the page. */
function takeAsSaved(stored: ConnectionForm, config: ConnectionConfig | null): void {
  if (useConnectionDraft.getState().draftId === stored.id) {
    useConnectionDraft.getState().setDraft(null)
  }
  setAside.delete(keyOf(getState()))
  setAside.delete(stored.id)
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
  else setAside.delete(key)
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
