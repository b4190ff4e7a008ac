// Runs Codex for one answer, from its start to the one sentence that says how it failed.

import { setTimeout as pause } from 'node:timers/promises'
import { errorText } from '../../../../shared/errors/error-text'
import { isRecord } from '../../../../shared/is-record'
import { failed, TOOL_SERVER, type AgentOutcome, type AgentRun } from '../agent-run'
import { describeAgentEnd } from '../describe-agent-end'
import type { AgentEnd } from '../process/agent-process'
import { redactAgentText } from '../process/redact-agent-text'
import { unsafeChoice } from '../safe-choices'
import { codexArguments, SHELL_FEATURE, TOKEN_VARIABLE, toolServer } from './codex-arguments'
import { CodexServer } from './codex-server'
import { CodexTurn, type TurnEnd } from './codex-turn'

const MAX_STARTS = 8
const TOOLS_WITHIN_MS = 15_000
const LINGER_MS = 1_500

const NOT_SIGNED_IN = 'Not signed in to Codex. Run `codex login` in a terminal.'
const SIGN_IN_NEEDED =
  /not logged in|log ?in required|run `?codex login|401 unauthorized|access token (?:(?:is|has) )?(?:expired|invalid)|refresh token (?:(?:is|has) )?(?:expired|invalid|was)/i
const HAS_SHELL =
  'Ketrel cannot switch off the shell of the installed Codex, so it did not start the chat. Update Ketrel and Codex.'
const CHOICE_REFUSED = /effort|service.?tier|unknown variant|invalid/i

export async function runCodex(run: AgentRun): Promise<AgentOutcome> {
  const refusal = unsafeChoice(run)
  if (refusal) return failed(refusal)
  const unknownFeatures = new Set<string>()
  for (let starts = 0; starts < MAX_STARTS; starts++) {
    const outcome = await answer(run, unknownFeatures)
    if (outcome.state !== 'unknown feature') return outcome
    if (outcome.feature === SHELL_FEATURE) return failed(HAS_SHELL)
    unknownFeatures.add(outcome.feature)
  }
  return failed('The installed Codex is too old for Ketrel. Update it and try again.')
}

interface UnknownFeature {
  readonly state: 'unknown feature'
  readonly feature: string
}

async function answer(
  run: AgentRun,
  unknownFeatures: ReadonlySet<string>,
): Promise<AgentOutcome | UnknownFeature> {
  const turn = new CodexTurn(run.onDelta)
  const { command, args } = run.launch
  const codex = new CodexServer({
    launch: { command, args: [...args, ...codexArguments(run.tools, unknownFeatures)] },
    cwd: run.emptyFolder,
    env: run.tools && { [TOKEN_VARIABLE]: run.tools.token },
    workingTime: run.workingTime,
    onNotification: (method, params) => turn.hear(method, params),
  })
  const cancel = () => {
    const { threadId, turnId } = turn
    if (threadId && turnId) codex.send('turn/interrupt', { threadId, turnId })
    codex.kill()
  }
  if (run.signal.aborted) cancel()
  run.signal.addEventListener('abort', cancel, { once: true })

  const result = await converse(codex, run, turn).catch(
    // When Codex has ended, the reason for its end says more than this error.
    (error: unknown) =>
      codex.hasEnded ? undefined : { status: 'broken', error: errorText(error) },
  )
  if (result && 'usesOtherTool' in result) codex.kill()
  codex.endInput()
  const linger = setTimeout(() => codex.kill(), LINGER_MS)
  const end = await codex.ended
  clearTimeout(linger)
  run.signal.removeEventListener('abort', cancel)

  if (run.signal.aborted) return { state: 'cancelled' }
  const feature = /unknown feature flag:\s*([\w.-]+)/i.exec(end.errorTail)?.[1]
  if (feature && !turn.threadId && !unknownFeatures.has(feature)) {
    return { state: 'unknown feature', feature }
  }
  return outcome(end, result, turn.hasText)
}

/**
 * Resolves to how the answer ended, or to undefined when Codex itself ended before that. Rejects with the reason
 * when the conversation cannot begin.
 */
async function converse(
  codex: CodexServer,
  run: AgentRun,
  turn: CodexTurn,
): Promise<TurnEnd | undefined> {
  await codex.introduce(run.appVersion)
  const otherServers = await serversOfUser(codex)
  const threadId = await startThread(codex, run, otherServers)
  turn.threadId = threadId
  if (run.tools) {
    const patience = pause(TOOLS_WITHIN_MS, undefined, { ref: false })
    const problem = await Promise.race([turn.toolsReady, patience, codex.ended])
    if (typeof problem === 'string') {
      throw new Error("Codex could not connect to Ketrel's tools. Try again, or update Codex.")
    }
  }
  await refuseForeignServers(codex, threadId)
  const turnId = await startTurn(codex, run, threadId)
  turn.turnId ??= turnId // unless it was told already
  return Promise.race([turn.ended, codex.ended.then(() => undefined)])
}

/** Returns the names of the user's own MCP servers. They get turned off, as their tools would bypass our guards. */
async function serversOfUser(codex: CodexServer): Promise<string[]> {
  const { config } = await codex.ask('config/read', {}).catch(() => ({ config: undefined }))
  if (!isRecord(config)) {
    throw new Error(
      'Ketrel could not read the Codex configuration, so it did not start the chat. Update Codex and try again.',
    )
  }
  const servers = isRecord(config.mcp_servers) ? Object.keys(config.mcp_servers) : []
  return servers.filter((name) => name !== TOOL_SERVER)
}

async function startThread(
  codex: CodexServer,
  { tools, emptyFolder, model, system }: AgentRun,
  otherServers: readonly string[],
): Promise<string> {
  // Nested, since a dot in a server's name would divide a path. It replaces what the command line says of our
  // own server, which is therefore repeated.
  const servers = {
    ...Object.fromEntries(otherServers.map((name) => [name, { enabled: false }])),
    ...(tools && { [TOOL_SERVER]: { ...toolServer(tools), enabled_tools: tools.names } }),
  }
  const noThread = 'Codex did not start a conversation. Ask again, or update Codex.'
  const { thread } = await codex.ask(
    'thread/start',
    {
      cwd: emptyFolder,
      approvalPolicy: 'never',
      sandbox: 'read-only',
      ephemeral: true,
      ...(model && { model }),
      developerInstructions: system,
      config: { mcp_servers: servers },
    },
    noThread,
  )
  if (!isRecord(thread) || typeof thread.id !== 'string') throw new Error(noThread)
  return thread.id
}

async function refuseForeignServers(codex: CodexServer, threadId: string): Promise<void> {
  const request = { threadId, detail: 'toolsAndAuthOnly' }
  const { data } = await codex.ask('mcpServerStatus/list', request).catch(() => ({ data: null }))
  const isForeign = (server: unknown) =>
    isRecord(server) &&
    server.name !== TOOL_SERVER &&
    server.runtimeStatus !== null &&
    server.runtimeStatus !== 'disabled'
  if (Array.isArray(data) && !data.some(isForeign)) return
  throw new Error(
    "Codex has MCP servers of its own switched on, so Ketrel did not start the chat. Turn them off in Codex's settings.",
  )
}

async function startTurn(
  codex: CodexServer,
  { prompt, images, model, effort, serviceTier }: AgentRun,
  threadId: string,
): Promise<string | undefined> {
  const request = {
    threadId,
    input: [
      { type: 'text', text: prompt, text_elements: [] },
      ...images.map(({ url }) => ({ type: 'image', url })),
    ],
    ...(model && { model }),
    ...(effort && { effort }),
    ...(serviceTier && { serviceTier }),
  }
  try {
    const { turn } = await codex.ask('turn/start', request, 'Codex refused the message.')
    return isRecord(turn) && typeof turn.id === 'string' ? turn.id : undefined
  } catch (error) {
    if (!(effort || serviceTier) || !CHOICE_REFUSED.test(errorText(error))) throw error
    throw new Error(
      'Codex did not accept the reasoning level or speed for this model. Change it in Settings, AI.',
      { cause: error },
    )
  }
}

function outcome(end: AgentEnd, result: TurnEnd | undefined, hasText: boolean): AgentOutcome {
  if (result?.status === 'completed') return { state: 'done' }
  if (SIGN_IN_NEEDED.test(result?.error ?? end.errorTail)) return failed(NOT_SIGNED_IN)
  if (end.timedOut || !result) return failed(describeAgentEnd('codex', end, hasText))
  if (result.status === 'interrupted') return failed('Codex stopped before it finished. Ask again.')
  return failed(
    redactAgentText(result.error?.trim() ?? '') || 'Codex reported an error. Ask again.',
  )
}
