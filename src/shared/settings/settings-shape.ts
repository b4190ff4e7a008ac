// Every setting that outlives the application, with its bounds and its default. A wrong value is refused, or
// replaced where there is a sensible one; `readSettings` is milder with what is stored.
//
// Maps are keyed by the id of a saved connection unless they say otherwise; a missing entry means that
// the connection has no choice of its own.

import { z } from 'zod'
import { ConnectionSshConfig } from '../connections/connection-ssh-config'
import { KnownHostEntry } from '../connections/host-key'
import { CsvExportOptions } from '../exports/export-job'
import { MAX_TIMEOUT_MS } from '../max-timeout'
import {
  SAFE_RUN_DEFAULT_ROW_THRESHOLD,
  SAFE_RUN_DEFAULT_TIMEOUT_SEC,
} from '../safe-run/safe-run-records'
import { SchemaInfo } from '../schema/schema-info'
import { wholeNumber } from '../whole-number'
import { SavedQuery } from './saved-query'
import { UserSnippetShape } from './user-snippet'
import { VariableHistory } from './variable-values'

export const ThemeName = z.enum([
  'default',
  'catppuccin',
  'claude',
  'claymorphism',
  'neo-brutalism',
  'quantum-rose',
  'forest-canopy',
  'cyberpunk',
  'arctic',
  'github',
  'nord',
  'solarized',
  'gruvbox',
  'tokyo-night',
  'rose-pine',
])
export type ThemeName = z.infer<typeof ThemeName>

export const FontSans = z.enum([
  'theme',
  'geist',
  'inter',
  'outfit',
  'plus-jakarta',
  'ibm-plex',
  'system',
])
export type FontSans = z.infer<typeof FontSans>

export const FontMono = z.enum(['theme', 'jetbrains-mono', 'geist-mono', 'ibm-plex-mono', 'system'])
export type FontMono = z.infer<typeof FontMono>

export const WindowBounds = z.object({
  x: z.number().optional(),
  y: z.number().optional(),
  width: z.number(),
  height: z.number(),
})
export type WindowBounds = z.infer<typeof WindowBounds>

// From no confirmation at all to no writes at all.
export const SafeModeLevel = z.enum([
  'off',
  'confirm-dangerous',
  'confirm-writes',
  'confirm-all',
  'read-only',
])
export type SafeModeLevel = z.infer<typeof SafeModeLevel>

export const ConnectionTag = z.enum(['prod', 'staging', 'dev', 'local'])
export type ConnectionTag = z.infer<typeof ConnectionTag>

export const MaskStyle = z.enum(['initial', 'last4', 'full'])
export type MaskStyle = z.infer<typeof MaskStyle>

const columnNames = z.array(z.string().max(200)).max(500).default([])

// Columns that the user chose to mask or to show, where the automatic detection is wrong.
export const MaskRule = z.object({ sensitive: columnNames, plain: columnNames })
export type MaskRule = z.infer<typeof MaskRule>

export const LintSeverity = z.enum(['info', 'warn', 'error'])
export type LintSeverity = z.infer<typeof LintSeverity>

export const AiProvider = z.enum(['openrouter', 'local', 'codex', 'claude-code'])
export type AiProvider = z.infer<typeof AiProvider>

// Each level includes the ones before it.
export const McpAccess = z.enum(['off', 'schema', 'read', 'propose'])
export type McpAccess = z.infer<typeof McpAccess>

// The three secrets are stored encrypted elsewhere; the page sees them empty, with a flag for each.
export const SshSettings = ConnectionSshConfig.extend({
  hasPassword: z.boolean().optional(),
  hasPrivateKey: z.boolean().optional(),
  hasPassphrase: z.boolean().optional(),
})
export type SshSettings = z.infer<typeof SshSettings>

export const ColumnStateEntry = z.object({
  widths: z.record(z.string(), z.number()).default({}), // pixels by column name
  hidden: z.array(z.string()).default([]),
  sticky: z.array(z.string()).default([]),
})
export type ColumnStateEntry = z.infer<typeof ColumnStateEntry>

const StoredSchemaSnapshot = z.object({
  id: z.string(),
  connectionId: z.string().nullable(),
  connectionName: z.string(),
  name: z.string(),
  schema: SchemaInfo,
  createdAt: z.number(),
})

const text = z.string().default('')
const flags = z.record(z.string(), z.boolean())

export const SettingsShape = z.object({
  // Appearance and layout
  theme: z.preprocess(replaceOldTheme, z.enum(['light', 'dark']).default('light')),
  themeName: withFallback(ThemeName, 'default'),
  fontSans: withFallback(FontSans, 'theme'),
  fontMono: withFallback(FontMono, 'theme'),
  sidebarCollapsed: z.boolean().default(false),
  sidebarWidth: z.int().min(200).max(520).default(264),
  rightSidebarWidth: z.int().min(240).max(720).default(300),
  editorFontSize: z.int().min(10).max(24).default(13),
  editorHeightPx: z.int().min(120).max(1200).default(280),

  // Start, session and statements
  restoreWorkspace: withFallback(z.boolean(), true),
  autoConnectOnLaunch: z.boolean().default(true),
  autoReconnect: z.boolean().default(true),
  lastConnectionId: z.string().nullable().default(null), // null after a disconnect the user chose
  windowBounds: WindowBounds.nullable().default(null),
  queryTimeoutMs: wholeNumber
    .min(0)
    .transform((timeout) => Math.min(timeout, MAX_TIMEOUT_MS))
    .default(0), // 0 means none
  transactionMode: z.boolean().default(false),

  // Tables, results and export
  defaultPageSize: z.int().min(1).default(50),
  gridAlternatingRows: withFallback(z.boolean(), true),
  estimatedCountThreshold: withFallback(z.int().min(0), 100_000), // 0 always counts exactly
  resultMaxMegabytes: z.int().min(1).max(256).optional().catch(32),
  csvExport: CsvExportOptions.prefault({}).catch(() => ({
    delimiter: ',' as const,
    header: true,
    quote: '"' as const,
    nullAs: 'empty' as const,
    lineEnding: 'lf' as const,
  })),

  // Safety
  safeModeDefault: withFallback(SafeModeLevel, 'confirm-dangerous'),
  connectionSafeMode: mapOf(SafeModeLevel),
  connectionAlwaysSafeRun: mapOf(z.boolean()), // missing: on for a connection tagged prod
  safeRunRowThreshold: withFallback(z.int().min(1), SAFE_RUN_DEFAULT_ROW_THRESHOLD),
  safeRunTimeoutSec: withFallback(z.int().min(5).max(3600), SAFE_RUN_DEFAULT_TIMEOUT_SEC),
  connectionTags: mapOf(ConnectionTag),
  auditAllConnections: withFallback(z.boolean(), false),
  auditRetentionDays: withFallback(z.int().min(1).max(3650), 90),

  // Presentation masking
  presentationMode: withFallback(z.boolean(), false),
  maskStyle: withFallback(MaskStyle, 'initial'),
  maskRules: mapOf(MaskRule),

  // Migration linter
  migrationLintEnabled: withFallback(z.boolean(), true),
  migrationLintMinSeverity: withFallback(LintSeverity, 'info'),
  migrationLintMuted: z.array(z.string()).default([]),

  // AI assistant
  aiProvider: withFallback(AiProvider, 'openrouter'),
  openrouterApiKey: text, // always empty here, as is claudeApiKey: keys are stored encrypted elsewhere
  hasOpenrouterApiKey: z.boolean().optional(), // only in the copy for the page
  openrouterModel: z.string().default('anthropic/claude-sonnet-5.5'),
  aiFavoriteModels: z.array(z.string()).default([]),
  aiRecentModels: z.array(z.string()).default([]),
  aiLocalUrl: z.string().default('http://127.0.0.1:11434/v1'),
  aiLocalModel: text,
  aiCodexModel: text,
  aiClaudeCodeModel: z.string().default('sonnet'),
  aiCodexEffort: text,
  aiClaudeCodeEffort: text,
  aiCodexServiceTier: text,
  aiCodexPath: text,
  aiClaudeCodePath: text,
  aiAutoApplyViews: withFallback(z.boolean(), false),
  claudeApiKey: text, // from early versions, used when there is no OpenRouter key
  hasClaudeApiKey: z.boolean().optional(),
  aiSendSchema: z.boolean().optional(), // missing means yes, except for connections tagged prod
  connectionAiRowData: flags.optional(),
  connectionAiMemory: flags.optional(), // missing means on

  // MCP server
  mcpEnabled: withFallback(z.boolean(), false),
  mcpPort: withFallback(z.int().min(1024).max(65_535), 47_321),
  connectionMcpAccess: mapOf(McpAccess),
  connectionMcpUnmasked: mapOf(z.boolean()),

  // SSH tunnels
  connectionSsh: mapOf(SshSettings),
  sshKnownHosts: z.record(z.string(), KnownHostEntry).optional(), // by host:port

  // Tools
  pgBinDir: text,

  // Saved work
  savedQueries: mapOf(z.array(SavedQuery)),
  savedComparisons: z.array(z.unknown()).optional(), // checked one by one where they are read
  favoriteSchemas: mapOf(z.array(z.string())),
  favoriteTables: mapOf(z.array(z.string())), // as schema.table
  tableColumnState: mapOf(ColumnStateEntry), // by connection:schema.table
  schemaSnapshots: z.array(StoredSchemaSnapshot).default([]), // emptied when the store opens
  snippets: z.array(UserSnippetShape).default([]),
  variableHistory: VariableHistory.default({}),
})
export type SettingsShape = z.infer<typeof SettingsShape>

function replaceOldTheme(theme: unknown): unknown {
  if (theme === 'paper') return 'light'
  if (theme === 'midnight') return 'dark'
  return theme
}

function withFallback<T extends z.ZodType>(
  schema: T,
  value: z.output<T> & z.core.util.NoUndefined<z.output<T>>,
) {
  return schema.default(value).catch(value)
}

function mapOf<T extends z.ZodType>(entry: T) {
  return z.record(z.string(), entry).default({})
}
