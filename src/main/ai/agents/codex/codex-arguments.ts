// What Codex is started with: a server for one conversation, without anything that could act on this computer.

import { TOOL_SERVER, TOOL_TIMEOUT_SECONDS, type ToolAccess } from '../agent-run'

/** The variable that hands Codex the token of its tools, since everybody can read a command line. */
export const TOKEN_VARIABLE = 'KETREL_CHAT_MCP_TOKEN'

/** Without this name no chat starts: a version that does not know it may have its shell under another one. */
export const SHELL_FEATURE = 'shell_tool'

const UNWANTED_FEATURES = [
  SHELL_FEATURE,
  ...['unified_exec', 'apps', 'browser_use', 'browser_use_external', 'computer_use'],
  ...['image_generation', 'multi_agent', 'plugins', 'hooks', 'view_image', 'tool_suggest'],
  ...['skill_search', 'sleep_tool', 'goals', 'in_app_browser', 'shell_snapshot'],
  ...['skill_mcp_dependency_install', 'workspace_dependencies', 'worktrees'],
  ...[
    'realtime_conversation',
    'tool_call_mcp_elicitation',
    'code_mode_only',
    'collaboration_modes',
  ],
  ...['agent_message_board', 'default_mode_request_user_input', 'enable_fanout'],
  ...['guardian_approval', 'in_app_local_automation', 'remote_plugin', 'mentions_v2'],
  'unbounded_connection_retries', // it would retry an unreachable service for ever, without a word
]

/** `unknown` are the features that the installed version has refused. */
export function codexArguments(
  tools: ToolAccess | undefined,
  unknown: ReadonlySet<string>,
): string[] {
  const features = UNWANTED_FEATURES.filter((feature) => !unknown.has(feature))
  // The user's own notifier would be handed every question and answer.
  const settings = { web_search: 'disabled', 'agents.enabled': false, notify: [] }
  return [
    'app-server',
    ...features.flatMap((feature) => ['--disable', feature]),
    ...Object.entries(settings).flatMap(([name, value]) => setting(name, value)),
    ...Object.entries(tools ? toolServer(tools) : {}).flatMap(([name, value]) =>
      setting(`mcp_servers.${TOOL_SERVER}.${name}`, value),
    ),
  ]
}

/** Our tools, in the words of Codex's configuration. */
export function toolServer({ url }: ToolAccess) {
  return {
    url,
    bearer_token_env_var: TOKEN_VARIABLE,
    default_tools_approval_mode: 'approve', // the user decides on our own cards
    tool_timeout_sec: TOOL_TIMEOUT_SECONDS,
  }
}

function setting(name: string, value: string | number | boolean | readonly string[]): string[] {
  return ['-c', `${name}=${JSON.stringify(value)}`]
}
