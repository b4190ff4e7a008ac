// What happens between the first paint and the moment the user takes over: the page loads what is stored,
// reports what became of the previous run, and opens the connection that was open before.

import { ipc } from '../../base/ipc'
import { bringBackLostDrafts } from '../../store/notebook/notebook-draft'
import { setPendingRecoveries } from '../../store/recovery/pending-recoveries'
import { answerLaunch } from './answer-launch'
import { planRecoveryBoot } from './plan-recovery-boot'
import { announceNothingToRestore, announceOffers } from './recovery-toasts'
import { wireCrashRecovery } from './wire-crash-recovery'
import { bringBackLostStrips } from '../../store/tabs/stored-strips'
import { restoreTabsOnceFor } from '../../store/tabs/tab-persistence'
import { useReconnect, type ReconnectTarget } from '../../store/use-reconnect'
import { useSession } from '../../store/use-session'
import { connectProfile } from '../../store/workspace/connect-profile'
import {
  loadWorkspace,
  useWorkspace,
  workspaceConnectionIds,
} from '../../store/workspace/use-workspace'
import { announceUpdateOutcome } from '../../settings/updates/announce-update-outcome'
import { planResume, type ResumePlan } from './plan-resume'

export async function launch(): Promise<void> {
  const { loadSettings, loadSavedConnections } = useSession.getState()
  const lost = Promise.all([bringBackLostStrips(), bringBackLostDrafts()])
  const tabsBack = lost.catch((error: unknown) => {
    console.error('[ketrel] the copies of the tabs could not be read', error)
  })
  await loadSettings()
  await tabsBack // before a connection can be chosen, since it opens with its tabs
  await loadSavedConnections()
  await loadWorkspace()
  const asked = await ipc.deepLink.takePending().catch(() => [])
  for (const action of asked) await answerLaunch(action)

  const { savedConnections, connectionState, settings, dialogOpen } = useSession.getState()
  // A link that opened the connection form is the user's latest wish: nothing connects over it.
  const mayConnect = connectionState === 'idle' && !dialogOpen
  const profileIds = workspaceConnectionIds(useWorkspace.getState().snapshot)

  const update = await ipc.update.launchInfo().catch(() => undefined)
  announceUpdateOutcome(update)
  const resume = planResume(update, savedConnections, profileIds)

  const crash = await ipc.recovery.launchInfo().catch(() => undefined)
  if (crash) setPendingRecoveries(crash)
  const deps = wireCrashRecovery()
  // Only one connection is opened again. Unsaved work of the others is offered.
  const unclean = crash?.unclean === true && resume === undefined && mayConnect
  const recovery = planRecoveryBoot(crash && { ...crash, unclean }, savedConnections, profileIds)
  if (recovery.noticeOnly) {
    announceNothingToRestore(recovery.noticeOnly, deps)
    ipc.recovery.resolve().catch(() => undefined)
  }
  announceOffers(recovery.offers, deps)

  if (!mayConnect || useSession.getState().connectionState !== 'idle') return
  if (recovery.resume) {
    reopen(recovery.resume.plan)
  } else if (resume) {
    restoreTabsOnceFor(resume.kind === 'saved' ? resume.id : resume.connectionId)
    reopen(resume)
  } else if (savedConnections.length === 0 && !useWorkspace.getState().snapshot) {
    useSession.getState().openDialog()
  } else if (settings.autoConnectOnLaunch) {
    const last = savedConnections.find(({ id }) => id === settings.lastConnectionId)
    if (last) reconnect(last)
  }
}

function reopen(plan: ResumePlan): void {
  if (plan.kind === 'saved') reconnect(plan)
  else void connectProfile(plan.profileId)
}

function reconnect(target: ReconnectTarget): void {
  useReconnect.getState().start(target, 'launch')
}
