// Answers requests as the application does, on a real store and a real worker but without a window: for
// requests that ask the user for a file. `choose('/tmp/orders.csv')` is what the next dialog answers.
import { afterAll } from 'vitest'
import type { PageSender } from '../../src/desktop/desktop-shell'
import { startHelper } from '../../src/desktop/system/helper-process'
import type { AppContext } from '../../src/main/app-context'
import { createConnectionServices } from '../../src/main/connections/create-connection-services'
import { allHandlers } from '../../src/main/handlers/all-handlers'
import { DatabaseSession } from '../../src/main/session/database-session'
import { WorkerSupervisor } from '../../src/main/worker/worker-supervisor'
import type { RequestAnswer, RequestArgs, RequestChannel } from '../../src/shared/bridge/ketrel-api'
import { openTestStore } from './store'
import { workerScript } from './worker'

export async function startHandlers() {
  const store = openTestStore()
  const worker = new WorkerSupervisor((entry) => startHelper(entry, 'ketrel-db-worker'))
  afterAll(() => worker.stop())
  await worker.start(await workerScript())
  const connections = createConnectionServices({ ...store, askHostKey: async () => false })
  const session = new DatabaseSession({ worker, ...store, connections, push: () => {} })

  const chosen: string[] = []
  const questions: unknown[] = []
  const answer = (question: unknown) => {
    questions.push(question)
    return chosen.splice(0, 1)
  }
  const dialogs = {
    chooseOpen: async (question: unknown) => answer(question),
    chooseSave: async (question: unknown) => answer(question)[0],
  }
  const app = { ...store, session, connections, shell: { dialogs } } as unknown as AppContext
  const handlers = allHandlers(app)

  return {
    store,
    session,
    /** What the dialogs were asked to show, the latest last. */
    questions,
    choose: (path: string) => void chosen.push(path),
    ask: async <Channel extends RequestChannel>(
      channel: Channel,
      ...args: RequestArgs<Channel>
    ) => {
      const handler = handlers[channel] as (sender: PageSender, ...args: unknown[]) => unknown
      return (await handler(
        { sendRowsAhead: () => {} } as unknown as PageSender,
        ...args,
      )) as RequestAnswer<Channel>
    },
  }
}
