// The assistant's requests: chats, the user's answers to its actions, and the models to choose from. A chat
// belongs to the connection that it was started on, and loses its sight of the data once the user leaves it.

import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { AiChatRequest, AiListModelsRequest } from '../../shared/ai/chat'
import { isAiRowDataAllowed, isAiSchemaAllowed } from '../../shared/ai/ai-sharing'
import { isAgentReadSql } from '../../shared/ai/is-agent-read-sql'
import { isSqlEngine, takesChanges } from '../../shared/engines/engine-caps'
import { sameConnection } from '../../shared/recovery/same-target'
import type { SettingsShape } from '../../shared/settings/settings-shape'
import { isSingleSqlStatement } from '../../shared/sql/split-statements'
import { markExternalApproved } from '../ai/actions/external-actions'
import { cancelAiChat, pendingActions } from '../ai/actions/running-chats'
import { shapeAgentActionResult } from '../ai/actions/shape-action-result'
import { submitAiActionResult } from '../ai/actions/submit-action-result'
import { openAgentFolder } from '../ai/agents/agent-folder'
import { PATH_SETTINGS, savedChoices } from '../ai/agents/agent-settings'
import { AgentModels } from '../ai/agents/models/agent-models'
import { manifestAddress } from '../ai/agents/models/manifest-address'
import { ManifestStore } from '../ai/agents/models/manifest-store'
import type { AiChatOptions, AiCliOptions } from '../ai/chat/chat-options'
import { resolveModelsUrl } from '../ai/chat/endpoints'
import { startAiChat } from '../ai/chat/start-ai-chat'
import { maskRowsForAi, namesForAi } from '../ai/mask-outgoing-rows'
import { memoryOptionsFor } from '../ai/memory/memory-options'
import { listLocalModels, listOpenRouterModels } from '../ai/models/list-models'
import type { AppContext } from '../app-context'
import { knownSecretsFor } from '../connections/known-secrets'
import { targetOf, type RetainedSession } from '../session/database-session'
import type { Handlers } from './register-handlers'
import { runRecorded } from './run-recorded'
import { validated } from './validated'

/**
 * The guards of a chat return these texts as the reason for a refusal, and undefined when the step
 * may go ahead.
 */
const CONNECTION_CHANGED = 'the active connection changed since this chat started'
const NO_ROW_DATA = 'row-data access is not enabled for this connection'

/**
 * A chat gets its options once, when it starts, but the guards among them look at the session and
 * the settings again at each call. This is how a chat that is already running loses access when
 * the user switches connections or withdraws consent.
 */
export function aiHandlers(app: AppContext) {
  const { session, settings, vault, database, shell } = app
  const agentModels = new AgentModels(
    new ManifestStore({
      cachePath: join(shell.facts.dataFolder, 'cli-model-manifest.json'),
      address: manifestAddress(process.env.KETREL_CLI_MODEL_MANIFEST_URL, shell.facts.projectPage),
    }),
  )
  const approvedReads = new Set<string>() // queries that the user approved and that run now

  return {
    'ketrel:ai:chat': async (_sender, sent) => {
      const request = validated(AiChatRequest, sent)
      const { aiProvider, openrouterModel } = settings.read()
      // The key is taken from the vault only for the provider that uses it.
      const apiKey = aiProvider === 'openrouter' ? vault.getApiKey() : ''
      // Waits for a connect in progress. If that leads elsewhere, the options are built without a
      // connection, and the chat gets no access based on the id of the old one.
      const options = chatOptions(await connectionOfPage(), request.engine)
      const start = startAiChat(app.mainWindow.current, request, apiKey, openrouterModel, options)
      // The reason goes out as an event, in the same way as errors of a running chat. The reply
      // itself only says whether the chat was accepted.
      if (!start.accepted) {
        const { requestId } = request
        app.push('ketrel:ai:event', { kind: 'error', requestId, message: start.reason })
      }
      return { accepted: start.accepted }
    },
    'ketrel:ai:cancel': (_sender, requestId) => {
      if (typeof requestId !== 'string') return
      // Has to be worked out before the cancel, which may change the pending actions.
      const isActing = [...pendingActions.values()].some((action) => action.requestId === requestId)
      cancelAiChat(requestId)
      // Approved queries are stopped too, since nobody waits for their rows any more.
      for (const runId of isActing ? approvedReads : []) {
        // The query may have finished by now or the worker may be gone. Neither matters to the
        // user who cancels, so a failure is dropped.
        session.callWorker({ kind: 'cancelAux', runId }, 'cancelled').catch(() => {})
      }
    },

    'ketrel:ai:action-result': (_sender, answer) => void submitAiActionResult(answer),
    'ketrel:ai:action-approved': (_sender, ...action) => void markExternalApproved(...action),
    'ketrel:ai:run-readonly': async (_sender, sent, id) => {
      // Anything but a string is treated as an empty query, which the check below refuses.
      const sql = typeof sent === 'string' ? sent : ''
      const runId = typeof id === 'string' ? id : randomUUID()
      // Without a connection there is no origin, so the engine is undefined and the next line
      // refuses.
      const { engine } = (await session.origin()) ?? {}
      if (!isSqlEngine(engine)) throw new Error('no SQL connection')
      // Both checks use the rules of the connected engine. "SELECT 1; SELECT 2" fails the first
      // one, and "DELETE FROM people" passes it but fails the second.
      if (!isSingleSqlStatement(sql, engine) || !isAgentReadSql(sql, engine)) {
        throw new Error('rejected: only one read-only statement is allowed here')
      }
      return runRecorded(app, { sql, source: 'ai' }, async () => {
        // The id is listed only while the query runs. The finally block removes it after a failure
        // as well, so a later cancel does not aim at a query that has ended.
        approvedReads.add(runId)
        try {
          const request = { kind: 'aiQuery', sql, reader: 'approved', runId } as const
          return (await session.callWorker(request, 'queryResult')).result
        } finally {
          approvedReads.delete(runId)
        }
      })
    },

    'ketrel:ai:list-models': async (_sender, sent) => {
      // The page may send nothing at all, which counts as a request without options.
      const { refresh } = validated(AiListModelsRequest, sent ?? {})
      const { aiProvider, aiLocalUrl } = settings.read()
      switch (aiProvider) {
        case 'local':
          return listLocalModels(aiLocalUrl)
        case 'openrouter': {
          const cachePath = join(shell.facts.dataFolder, 'ai-models.json')
          const url = resolveModelsUrl(process.env.KETREL_AI_MODELS_URL)
          return listOpenRouterModels({ refresh }, { cachePath, url })
        }
        case 'codex':
        case 'claude-code': {
          // The coding agents share one model list, which is asked with the program path chosen
          // for that provider and an empty folder.
          const { empty: emptyFolder } = openAgentFolder(shell.facts.dataFolder)
          const chosenPath = settings.read()[PATH_SETTINGS[aiProvider]]
          return agentModels.list({ provider: aiProvider, chosenPath }, { emptyFolder, refresh })
        }
      }
    },
  } satisfies Handlers

  /**
   * Returns the session of the connection that the page shows, or undefined while the user connects elsewhere: the
   * page may have sent the schema of the old connection, which must not be used with the new one.
   */
  async function connectionOfPage(): Promise<RetainedSession | undefined> {
    // Taken before the wait and compared after it. If the page shows shop while payroll is being
    // connected, the session is payroll's by the time the wait ends, and the result is undefined.
    const before = session.retainedSession
    return (await isStillOpen(before)) ? before : undefined
  }

  /** Whether the user is still where this session was, also after a reconnect. */
  async function isStillOpen(opened: RetainedSession | undefined): Promise<boolean> {
    // The session must be read after this wait, or a connect in progress would still look like the
    // old connection.
    await session.settled()
    // Targets are compared rather than session objects, because a reconnect to the same place
    // creates a new object.
    const open = session.retainedSession
    return sameConnection(targetOf(open), targetOf(opened))
  }

  function chatOptions(
    opened: RetainedSession | undefined,
    engine: AiChatRequest['engine'],
  ): AiChatOptions {
    const connectionId = opened?.id
    // Provider, address and model stay as they were at the start, so a chat does not change its
    // model halfway when the user edits the settings.
    const atStart = settings.read()
    const isSameConnection = () => isStillOpen(opened)
    // Reads the settings at each call and must not use atStart, or consent that was withdrawn
    // during the chat would go on counting.
    const isRowDataAllowed = () =>
      isAiRowDataAllowed(connectionId, settings.read().connectionAiRowData)

    return {
      provider: atStart.aiProvider,
      localUrl: atStart.aiLocalUrl,
      localModel: atStart.aiLocalModel,
      projectPage: shell.facts.projectPage,
      cli: cliOptions(atStart),
      allowRowData: isRowDataAllowed(),
      allowSchema: isAiSchemaAllowed(connectionId, atStart),
      allowChanges: takesChanges(engine) && !session.isReadOnly,
      ...memoryOptionsFor(database, connectionId, {
        settings: () => settings.read(),
        saved: vault.listConnections().some(({ id }) => id === connectionId),
        secrets: () => knownSecretsFor(connectionId, app),
      }),
      // The connection is checked first. After a switch the consent for the old id may still
      // stand, but the query would reach the new connection.
      toolGuard: async () => {
        if (!(await isSameConnection())) return CONNECTION_CHANGED
        return isRowDataAllowed() ? undefined : NO_ROW_DATA
      },
      // Consent to row data is not asked here, since an action only has to stay on its connection.
      // What the model learns of the outcome is decided in shapeActionResult.
      actionGuard: async () => ((await isSameConnection()) ? undefined : CONNECTION_CHANGED),
      // Both permissions are worked out when the answer arrives, not when the action was proposed,
      // as the user may have taken a long time to approve it. Rows need the same connection as
      // well as the consent.
      shapeActionResult: async (answer, released) =>
        shapeAgentActionResult(answer, {
          released,
          rowData: (await isSameConnection()) && isRowDataAllowed(),
          schema: isAiSchemaAllowed(connectionId, settings.read()),
          maskRows: (...result) => maskRowsForAi(settings, connectionId ?? '', ...result),
          maskNames: (columns) => namesForAi(settings, connectionId ?? '', columns),
        }),
    }
  }

  // Gives undefined for the providers that are reached over HTTP and have no program to start.
  function cliOptions(chosen: Readonly<SettingsShape>): AiCliOptions | undefined {
    const { aiProvider: provider } = chosen
    if (provider !== 'codex' && provider !== 'claude-code') return undefined
    const chosenPath = chosen[PATH_SETTINGS[provider]]
    const saved = savedChoices(provider, chosen)
    const userData = shell.facts.dataFolder
    return {
      // A function, so that the folder is opened and the models are looked up only when a chat
      // asks for them. The path and the saved choices are still those from the start of the chat.
      choices: async () => {
        const { empty } = openAgentFolder(userData)
        return agentModels.choicesFor({ provider, chosenPath }, saved, empty)
      },
      binaryOverride: chosenPath,
      userData,
      appVersion: shell.facts.appVersion,
    }
  }
}
