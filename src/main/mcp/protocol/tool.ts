// A tool as an MCP client sees it, and what a call of it answers.

export interface McpTool {
  readonly name: string
  readonly title: string
  readonly description: string
  readonly inputSchema: Record<string, unknown>
  readonly annotations: ToolHints
}

export interface ToolHints {
  readonly readOnlyHint: boolean
  readonly destructiveHint: boolean
  readonly idempotentHint: boolean
  readonly openWorldHint: boolean
}

export interface McpToolResult {
  readonly content: readonly { readonly type: 'text'; readonly text: string }[]
  readonly isError?: true
}

export function textResult(text: string): McpToolResult {
  return { content: [{ type: 'text', text }] }
}

/** A refusal or a failure that the model reads and can act on. */
export function errorResult(text: string): McpToolResult {
  return { ...textResult(text), isError: true }
}
