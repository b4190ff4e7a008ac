// Answers requests as the application does, on a real store and a real worker but without a window: for
// requests that ask the user for a file. `choose('/tmp/orders.csv')` is what the next dialog answers.
import { dirname, join } from 'node:path'
import { afterAll } from 'vitest'
import type { HelperProcess, PageSender, ShellWindow } from '../../src/desktop/desktop-shell'
import { startHelper } from '../../src/desktop/system/helper-process'
import type { AppContext } from '../../src/main/app-context'
import { scanInThread } from '../../src/main/backup/scan-in-thread'
import { LaunchRouter } from '../../src/main/launch/launch-router'
import { createConnectionServices } from '../../src/main/connections/create-connection-services'
import { allHandlers } from '../../src/main/handlers/all-handlers'
import { createMcpHost } from '../../src/main/mcp/mcp-host'
import { DatabaseSession } from '../../src/main/session/database-session'
import { createIsolatedSessions } from '../../src/main/session/isolated-sessions'
import { WorkerSupervisor } from '../../src/main/worker/worker-supervisor'
import { RecentWorkspaces } from '../../src/main/workspace/recent-workspaces'
import { withWorkspaceProfiles } from '../../src/main/workspace/with-workspace-profiles'
import { WorkspaceService } from '../../src/main/workspace/workspace-service'
import type { RequestAnswer, RequestArgs, RequestChannel } from '../../src/shared/bridge/ketrel-api'
import { openTestStore } from './store'
import { workerScript } from './worker'

/**
 * Builds the services in the order in which they need each other, starts the worker, and returns
 * the means to drive them. Cleaning up is left to `afterAll`, so the caller has nothing to stop.
 * Unless a test passes `askHostKey`, the question about a host key is answered with false.
 */
export async function startHandlers({ askHostKey = async () => false } = {}) {
  const opened = openTestStore()
  const pushed: { channel: string; payload: unknown }[] = []
  const push: ShellWindow['push'] = (channel, payload) => void pushed.push({ channel, payload })
  // The workspace gets the vault as it was opened, because the wrapped one below needs the
  // workspace to exist first.
  const workspace = new WorkspaceService({
    secrets: opened.vault,
    onChange: (snapshot) => push('ketrel:workspace:changed', snapshot),
  })
  afterAll(() => workspace.close())
  // What is spread from `store` from here on has the wrapped vault, so the session, the
  // connections and the handlers look up profiles in the same place.
  const store = { ...opened, vault: withWorkspaceProfiles(opened.vault, workspace) }
  const recentWorkspaces = new RecentWorkspaces(join(dirname(store.file), 'recent.json'))
  let workerProcess: HelperProcess | undefined
  // The variable is set at each start of a process, so that `killWorker` hits the current one even
  // after a restart.
  const worker = new WorkerSupervisor((entry) => {
    return (workerProcess = startHelper(entry, 'ketrel-db-worker'))
  })
  // Registered before the start, so that the worker is stopped even if starting it fails.
  afterAll(() => worker.stop())
  const script = await workerScript()
  await worker.start(script)
  const connections = createConnectionServices({ ...store, askHostKey })
  // This session's events are dropped and don't show up in `pushed`.
  const session = new DatabaseSession({ worker, ...store, connections, push: () => {} })

  const chosen: string[] = []
  const questions: unknown[] = []
  // Takes the oldest choice off the queue, as a list of one or none. After `choose('/tmp/a.csv')`
  // and `choose('/tmp/b.csv')`, the first dialog gets a.csv, the second b.csv, and a third an
  // empty list.
  const answer = (question: unknown) => {
    questions.push(question)
    return chosen.splice(0, 1)
  }
  const dialogs = {
    chooseOpen: async (question: unknown) => answer(question),
    chooseSave: async (question: unknown) => answer(question)[0],
    // The queue holds text, so `choose('1')` answers with the number 1. With nothing queued the
    // answer is 0.
    ask: async (question: unknown) => Number(answer(question)[0] ?? 0),
  }
  const facts = { dataFolder: dirname(store.file), appVersion: '1.0.0' }
  const parts = {
    ...store,
    session,
    connections,
    push,
    workspace,
    recentWorkspaces,
    launches: new LaunchRouter({
      shell: { dialogs, lendFile: (path) => ({ id: 0, name: path }) },
      push,
      // A workspace is remembered only once it has opened, and by the root that opening it
      // returned, not by the path that was asked for.
      openWorkspace: async (path) => {
        recentWorkspaces.add((await workspace.open(path)).root)
      },
    }),
    mainWindow: { current: { isDestroyed: false, isFocused: true, push, comeForward() {} } },
    shell: { dialogs, facts },
    scanScript: scanInThread(join(dirname(script), 'scan-thread.js')),
    isolated: createIsolatedSessions({
      ...store,
      connections,
      resolveConfig: store.vault.getFullConnection,
      callWorker: session.callWorker.bind(session),
    }),
  } as unknown as AppContext
  // The MCP host is made from the parts without itself, and only the handlers see both.
  const app = { ...parts, mcp: createMcpHost(parts) }
  const handlers = allHandlers(app)

  return {
    store,
    session,
    /** What the dialogs were asked to show, the latest last. */
    questions,
    /** The events that the page got, oldest first. */
    pushed,
    choose: (path: string) => void chosen.push(path),
    killWorker: () => workerProcess?.kill(),
    ask: async <Channel extends RequestChannel>(
      channel: Channel,
      ...args: RequestArgs<Channel>
    ) => {
      // The cast lets one call fit every channel, while the signature of `ask` still checks
      // arguments and answer for the caller.
      const handler = handlers[channel] as (sender: PageSender, ...args: unknown[]) => unknown
      // Waiting here makes handlers that answer at once look like those that answer later. Rows
      // sent ahead go nowhere, so a test sees only the final answer.
      return (await handler(
        { sendRowsAhead: () => {} } as unknown as PageSender,
        ...args,
      )) as RequestAnswer<Channel>
    },
  }
}
