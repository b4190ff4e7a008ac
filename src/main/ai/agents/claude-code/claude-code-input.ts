// What Claude Code is started with: the arguments that leave it nothing but our tools, the file that says where
// these are, and the one message that it answers.

import {
  TOOL_SERVER,
  TOOL_TIMEOUT_SECONDS,
  type AgentChoices,
  type AgentRun,
  type ToolAccess,
} from '../agent-run'

export interface RunFiles {
  readonly toolServers: string
  readonly system: string
}

export function claudeCodeArguments(
  { model, effort }: AgentChoices,
  files: RunFiles,
  hasTools: boolean,
): string[] {
  return [
    '-p',
    ...['--input-format', 'stream-json'],
    ...['--output-format', 'stream-json', '--verbose', '--include-partial-messages'],
    ...['--tools', ''], // none of its own
    ...['--strict-mcp-config', '--mcp-config', files.toolServers],
    ...['--setting-sources', ''],
    '--no-session-persistence',
    ...['--system-prompt-file', files.system],
    '--disable-slash-commands',
    ...['--model', model],
    ...(effort ? ['--effort', effort] : []),
    ...(hasTools ? ['--allowedTools', `mcp__${TOOL_SERVER}`] : []),
  ]
}

export function toolServersFile(tools: ToolAccess | undefined): string {
  if (!tools) return JSON.stringify({ mcpServers: {} })
  const server = {
    type: 'http',
    url: tools.url,
    headers: { Authorization: `Bearer ${tools.token}` },
    timeout: TOOL_TIMEOUT_SECONDS * 1000,
  }
  return JSON.stringify({ mcpServers: { [TOOL_SERVER]: server } })
}

export function userMessage({ prompt, images }: Pick<AgentRun, 'prompt' | 'images'>) {
  const text = prompt.replace(/^(?=\/)/, ' ') // it would take "/clear the table" for a command
  return {
    type: 'user',
    message: {
      role: 'user',
      content: [
        { type: 'text', text },
        ...images.map(({ mediaType, data }) => ({
          type: 'image',
          source: { type: 'base64', media_type: mediaType, data },
        })),
      ],
    },
  }
}
