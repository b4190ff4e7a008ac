// What the lines of Claude Code say that matters to a chat.

import { isRecord } from '../../../../shared/is-record'
import { TOOL_SERVER } from '../agent-run'
import { parseLine } from '../process/parse-line'

export type ClaudeCodeEvent =
  | { readonly kind: 'ready'; readonly hasOurTools: boolean; readonly hasOtherTools: boolean }
  | { readonly kind: 'delta'; readonly text: string }
  | { readonly kind: 'refused' } // its key or sign-in, again and again
  | { readonly kind: 'limit'; readonly message: string } // the plan is used up
  | { readonly kind: 'result'; readonly isError: boolean; readonly text: string }

/** Reads the lines of one answer, in order. */
export function createClaudeCodeReader(): (line: string) => readonly ClaudeCodeEvent[] {
  // The last piece of text handed out. It belongs to one answer, so each answer needs a reader of
  // its own.
  let lastText = ''
  const say = (text: string): readonly ClaudeCodeEvent[] => {
    lastText = text
    return [{ kind: 'delta', text }]
  }

  return (line) => {
    const document = parseLine(line)
    // A line that cannot be parsed has no type here and falls through to the default, which yields
    // no events.
    switch (document?.type) {
      case 'system':
        return systemEvent(document)
      case 'rate_limit_event':
        return limitEvent(document.rate_limit_info)
      case 'result': {
        const { is_error: isError, result } = document
        // A result without text is reported as an empty string, and only a literal true counts as
        // an error.
        const text = typeof result === 'string' ? result : ''
        return [{ kind: 'result', isError: isError === true, text }]
      }
      case 'stream_event': {
        const { event, parent_tool_use_id: parent } = document
        if (!isRecord(event) || (parent ?? null) !== null) return [] // a sub-agent talks to itself
        if (event.type === 'message_start') {
          // Text of a new message starts on a new line: "Let me look." and "Found 3." would
          // otherwise run together. Nothing is added before the first text, and a second message
          // start without text between them adds no further break, as the last piece is then the
          // break itself.
          return lastText && !lastText.endsWith('\n') ? say('\n') : []
        }
        const { delta } = event
        if (event.type !== 'content_block_delta' || !isRecord(delta)) return []
        // Other kinds of delta and empty texts are dropped, so a delta event always carries
        // something to show.
        return delta.type === 'text_delta' && typeof delta.text === 'string' && delta.text
          ? say(delta.text)
          : []
      }
      default:
        return []
    }
  }
}

/** One refusal may be followed by a renewed sign-in. It would retry for three silent minutes. */
const HOPELESS_ATTEMPT = 3

function systemEvent(document: Record<string, unknown>): readonly ClaudeCodeEvent[] {
  const { subtype, error_status: status, attempt } = document
  if (subtype === 'init') return [readyEvent(document)]
  // Attempts 1 and 2 pass silently and the third reports the refusal. A missing attempt becomes
  // NaN, which fails the comparison.
  const isRefused = subtype === 'api_retry' && status === 401 && Number(attempt) >= HOPELESS_ATTEMPT
  return isRefused ? [{ kind: 'refused' }] : []
}

function readyEvent({ mcp_servers: servers, tools }: Record<string, unknown>): ClaudeCodeEvent {
  // Anything but an array is read as an empty one, so an incomplete start message means that no
  // tools were found, not an exception.
  const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
  const ours = list(servers).find((server) => isRecord(server) && server.name === TOOL_SERVER)
  return {
    kind: 'ready',
    hasOurTools: isRecord(ours) && ours.status === 'connected',
    hasOtherTools: list(tools).some((tool) => !String(tool).startsWith(`mcp__${TOOL_SERVER}__`)),
  }
}

function limitEvent(info: unknown): readonly ClaudeCodeEvent[] {
  if (!isRecord(info)) return []
  const { status = 'allowed', resetsAt } = info
  // A missing status was defaulted to allowed above, and a mere warning does not end the answer
  // either.
  if (status === 'allowed' || status === 'allowed_warning') return []
  const message = `Your Claude plan's limit is reached${untilWhen(resetsAt)}.`
  return [{ kind: 'limit', message }]
}

/**
 * Returns its own leading space, or nothing for an unusable time, so that the sentence around it
 * reads well both ways.
 */
function untilWhen(unixSeconds: unknown): string {
  if (typeof unixSeconds !== 'number' || !Number.isFinite(unixSeconds)) return ''
  const moment = new Date(unixSeconds * 1000)
  const pad = (part: number) => String(part).padStart(2, '0')
  const time = `${pad(moment.getHours())}:${pad(moment.getMinutes())}`
  const isToday = moment.toDateString() === new Date().toDateString()
  // Hours and minutes are local and padded, as in " until 09:05". The date is added only when the
  // reset falls on another day.
  return isToday ? ` until ${time}` : ` until ${moment.toLocaleDateString()} ${time}`
}
