// What the settings screen shows of the MCP server, and how an outside AI client reaches it.

export interface McpStatus {
  readonly enabled: boolean
  readonly port: number
  readonly state: 'off' | 'listening' | 'port-in-use' | 'error'
  readonly message: string
  readonly activity: McpActivity[] // newest first
}

export interface McpActivity {
  readonly ts: number
  readonly client: string
  readonly tool: string
  readonly connectionName?: string
  readonly outcome: 'ok' | 'denied' | 'error'
}

export interface McpSetup {
  readonly platform: 'darwin' | 'win32' | 'linux'
  readonly command: string
  readonly args: string[]
  readonly env: Record<string, string>
  readonly launcherInstalled: boolean
}
