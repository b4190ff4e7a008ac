// Runs Claude Code for one answer, from its start to the one sentence that says how it failed.

import { rmSync } from 'node:fs'
import { writeRunFile } from '../agent-folder'
import { failed, type AgentOutcome, type AgentRun } from '../agent-run'
import { describeAgentEnd } from '../describe-agent-end'
import { claudeCodeEnvironment } from '../process/agent-environment'
import { startAgentProcess, type AgentEnd } from '../process/agent-process'
import { redactAgentText } from '../process/redact-agent-text'
import { unsafeChoice } from '../safe-choices'
import {
  claudeCodeArguments,
  toolServersFile,
  userMessage,
  type RunFiles,
} from './claude-code-input'
import { createClaudeCodeReader, type ClaudeCodeEvent } from './read-claude-code'

const LINGER_MS = 3_000
const NOT_SIGNED_IN = 'Not signed in to Claude Code. Run `claude` in a terminal and sign in.'

export async function runClaudeCode(run: AgentRun): Promise<AgentOutcome> {
  // Checked before anything is written or started, so a refused choice leaves no files behind.
  const refusal = unsafeChoice(run)
  if (refusal) return failed(refusal)
  const written: string[] = []
  const write = (kind: 'mcp' | 'system', text: string) => {
    const path = writeRunFile(run.folder, kind, text)
    // Each path is noted as soon as its file exists. If writing the second file throws, the first
    // is still removed.
    written.push(path)
    return path
  }
  try {
    const toolServers = write('mcp', toolServersFile(run.tools))
    // The await matters: without it the finally block would delete both files while the program
    // still needs them.
    return await answer(run, { toolServers, system: write('system', run.system) })
  } finally {
    for (const path of written) rmSync(path, { force: true })
  }
}

/** What the program has reported so far that decides how the answer ends. */
interface Heard {
  problem?: string // why we stopped the program
  limit?: string
  result?: Extract<ClaudeCodeEvent, { kind: 'result' }>
  hasText: boolean
}

async function answer(run: AgentRun, files: RunFiles): Promise<AgentOutcome> {
  const heard: Heard = { hasText: false }
  let linger: NodeJS.Timeout | undefined
  const read = createClaudeCodeReader()
  const { command, args } = run.launch
  const program = startAgentProcess({
    command,
    args: [...args, ...claudeCodeArguments(run, files, run.tools !== undefined)],
    cwd: run.emptyFolder,
    env: claudeCodeEnvironment(),
    signal: run.signal,
    workingTime: run.workingTime,
    // The handler uses program, which is assigned only once startAgentProcess has returned, so no
    // line may be delivered during that call.
    onLine: (line) => read(line).forEach(take),
  })
  // The input stays open after this message. It is closed when the result arrives.
  program.write(userMessage(run))
  const end = await program.ended
  // The program has ended, so the pending kill has nothing left to do.
  clearTimeout(linger)
  return outcome(run, end, heard)

  function stopFor(problem: string | undefined): void {
    // The first problem is kept, as later ones may only follow from stopping the program. Without
    // a problem the program runs on.
    heard.problem ??= problem
    if (problem) program.kill()
  }

  function take(event: ClaudeCodeEvent): void {
    switch (event.kind) {
      case 'ready':
        return stopFor(problemAtStart(event, run.tools !== undefined))
      case 'refused':
        return stopFor(NOT_SIGNED_IN)
      case 'delta':
        heard.hasText = true
        return run.onDelta(event.text)
      case 'limit':
        // A limit does not stop the program. It only explains a failure, should the answer not
        // succeed after all.
        heard.limit = event.message
        return
      case 'result':
        heard.result = event
        program.endInput() // it would wait for the next message
        // Closing the input should end the program; if it lingers, it is killed after three
        // seconds. A further result does not start a second timer.
        linger ??= setTimeout(() => program.kill(), LINGER_MS)
    }
  }
}

function problemAtStart(
  { hasOurTools, hasOtherTools }: Extract<ClaudeCodeEvent, { kind: 'ready' }>,
  needsTools: boolean,
): string | undefined {
  // Foreign tools stop the run even when the chat has none of its own, whereas a missing
  // connection matters only to a chat with tools.
  if (hasOtherTools) return 'Claude Code started with its own tools enabled. Update Claude Code.'
  if (!needsTools || hasOurTools) return undefined
  return "Claude Code could not connect to Ketrel's tools. Try again, or update Claude Code."
}

/**
 * The order of the tests decides which reason wins: the user's cancel, then our own reason for
 * stopping, then the time limit, and only then what the program reported.
 */
function outcome(
  { effort }: AgentRun,
  end: AgentEnd,
  { problem, limit, result, hasText }: Heard,
): AgentOutcome {
  if (end.aborted) return { state: 'cancelled' }
  if (problem) return failed(problem)
  if (end.timedOut) return failed(describeAgentEnd('claude-code', end, hasText))
  // A good result stands even if the program had to be killed afterwards or had reported a limit
  // before.
  if (result?.isError === false) return { state: 'done' }
  if (limit) return failed(limit)
  // The error output is used only when no result came. An empty result text stays empty and leads
  // to the general sentence below.
  const text = redactAgentText((result?.text ?? end.errorTail).trim())
  if (/not logged in|\/login|invalid api key/i.test(text)) return failed(NOT_SIGNED_IN)
  if (result) return failed(text || 'Claude Code reported an error. Ask again.')
  // Reached only without a result, and blamed on the reasoning level only if one was chosen and
  // the error output mentions it.
  if (effort && /effort/i.test(text)) {
    return failed(
      `Claude Code did not accept the reasoning level "${effort}" for this model. Change it in Settings, AI.`,
    )
  }
  return failed(describeAgentEnd('claude-code', end, hasText))
}
