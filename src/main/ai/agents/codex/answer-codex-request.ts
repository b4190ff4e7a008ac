// Answers the requests that Codex sends us, such as for an approval. It may use our tools, and nothing else.

import { TOOL_SERVER } from '../agent-run'

export type CodexReply =
  | { readonly result: Readonly<Record<string, unknown>> }
  | { readonly error: { readonly code: number; readonly message: string } }

/**
 * Only maps a method to its reply and changes nothing itself. CodexServer adds the id of the
 * request before it writes the reply.
 */
export function answerCodexRequest(method: string, params: Record<string, unknown>): CodexReply {
  switch (method) {
    case 'mcpServer/elicitation/request': {
      // Only a request in the name of our own tool server is accepted; any other server name, or
      // none, is declined.
      const action = params.serverName === TOOL_SERVER ? 'accept' : 'decline'
      return { result: { action, content: null, _meta: null } }
    }
    case 'item/commandExecution/requestApproval':
    case 'item/fileChange/requestApproval':
      return { result: { decision: 'decline' } }
    case 'applyPatchApproval':
    case 'execCommandApproval':
      // These two methods get a different word for the same refusal as the approvals above.
      return { result: { decision: 'denied' } }
    case 'item/permissions/requestApproval':
      // An empty set of permissions grants nothing.
      return { result: { permissions: {}, scope: 'turn' } }
    case 'item/tool/requestUserInput':
      return { result: { answers: {} } }
    case 'item/tool/call':
      return { result: { contentItems: [], success: false } }
    default:
      // An unknown method is answered as well, so that the request does not stay open.
      return { error: { code: -32_601, message: 'Not supported by Ketrel.' } }
  }
}
