// The conversation as a model receives it: what it should be and know first, then what was said.

import {
  capHistoryImages,
  contentText,
  type AiChatRequest,
  type AiMessage,
} from '../../../shared/ai/chat'
import { isSqlEngine, type SqlEngine } from '../../../shared/engines/engine-caps'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { buildAgentSystemPrompt } from './agent-prompt'
import { compactSchema } from './compact-schema'
import { sqlFlavour } from './sql-flavour'
import { taskSystemPrompt, type AiTask } from './task-prompts'

/**
 * Wider than SqlEngine, as a chat can also run on Redis or OpenSearch. Code that needs SQL has to
 * narrow it with isSqlEngine first.
 */
type Engine = AiChatRequest['engine']
/**
 * Null, undefined and an empty text all mean that there is nothing to say, and systemMessage drops
 * them alike.
 */
type Text = string | null | undefined

/** The messages of a chat that cannot propose actions. */
export function buildMessages(
  messages: readonly AiMessage[],
  engine: Engine,
  schema: SchemaInfo | null | undefined,
  engineContext: Text,
  memory: Text,
): AiMessage[] {
  // A SQL engine without a schema gets a role only if there are notes, since notes without a role
  // would lack their setting. With neither, both parts are empty and no system message is sent.
  const role = roleText(engine, schema, engineContext) ?? (memory && roleWithoutSchema(engine))
  return [...systemMessage([role, memory]), ...capHistoryImages(messages).map(chatMsg)]
}

/**
 * Mirrors the parts of the agent prompt, but with the schema still unformatted and with null
 * allowed.
 */
interface AgentKnowledge {
  readonly schema: SchemaInfo | null | undefined
  readonly context: Text
  readonly rowData: boolean
  readonly changes: boolean // can be proposed
  readonly memory: Text
  readonly memoryTools: boolean
}

/** The messages of a chat that may propose actions, on a SQL engine. */
export function buildAgentMessages(
  messages: readonly AiMessage[],
  engine: Engine,
  { schema, context, rowData, changes, memory, memoryTools }: AgentKnowledge,
): AiMessage[] {
  // Comes first because sqlFlavour below has an entry for SQL engines alone; the check also
  // narrows the type.
  if (!isSqlEngine(engine)) throw new Error(`There are no actions for ${engine}.`)
  // Turns the loose values into what the prompt expects. A schema without tables gives an empty
  // ddl, which the prompt treats as not available, and a context of blanks becomes undefined. A
  // context with content is passed on untrimmed.
  const prompt = buildAgentSystemPrompt({
    flavour: sqlFlavour(engine),
    ddl: schema ? compactSchema(schema) : undefined,
    context: context?.trim() ? context : undefined,
    rowData,
    changes,
    memory: memory ?? undefined,
    memoryTools,
  })
  // Leaves the prompt built here as the only system message, so that an earlier one can't
  // contradict its rules.
  const spoken = capHistoryImages(messages).filter(({ role }) => role !== 'system')
  return [...systemMessage([prompt]), ...spoken.map(chatMsg)]
}

/** The messages of a request whose answer Ketrel reads itself. */
export function buildTaskMessages(
  task: AiTask,
  engine: SqlEngine,
  messages: readonly AiMessage[],
  schema: SchemaInfo | null | undefined,
  memory: Text,
): AiMessage[] {
  // Index definitions cost many words, so they are included only where the model may suggest an
  // index.
  const ddl = schema && compactSchema(schema, { withIndexes: task === 'explain-plan' })
  // The task comes first and the notes last. A missing schema or missing notes leave no gap, as
  // systemMessage filters them.
  const parts = [taskSystemPrompt(task, engine), ddl && `--- SCHEMA ---\n${ddl}`, memory]
  // No cap on images is needed here, because the content of every message is reduced to its text
  // below.
  const spoken = messages.filter(({ role }) => role !== 'system')
  return [
    ...systemMessage(parts),
    ...spoken.map(({ role, content }) => ({ role, content: contentText(content) })),
  ]
}

/** Only the user's messages may hold images. */
export function chatMsg({ role, content }: AiMessage): AiMessage {
  return { role, content: role === 'user' ? content : contentText(content) }
}

/**
 * Returns a list rather than a message so that callers can spread it: an empty list adds nothing,
 * where a system message without content would be sent for no purpose.
 */
function systemMessage(parts: readonly Text[]): AiMessage[] {
  const content = parts.filter(Boolean).join('\n\n')
  return content ? [{ role: 'system', content }] : []
}

/**
 * What the model should be and know. Undefined for a SQL engine whose schema is not shared: the model
 * then answers as it always would.
 */
function roleText(
  engine: Engine,
  schema: SchemaInfo | null | undefined,
  engineContext: Text,
): string | undefined {
  if (isSqlEngine(engine)) {
    const ddl = schema && compactSchema(schema)
    // The text is also empty for a schema without tables, so that case is treated like one that is
    // not shared.
    return ddl ? `${sqlRole(sqlFlavour(engine))}\n\n--- SCHEMA ---\n${ddl}` : undefined
  }
  // Anything that is neither SQL nor Redis is described as OpenSearch, so a further engine of
  // another kind needs its own case here.
  const [role, marker] = engine === 'redis' ? [REDIS, 'INSTANCE'] : [OPENSEARCH, 'CLUSTER']
  // Unlike a SQL engine, these get their role even when nothing is known of the instance.
  return engineContext ? `${role}\n\n--- ${marker} ---\n${engineContext}` : role
}

/**
 * Stands in for roleText when there are notes but no schema. It says so openly and keeps the
 * advice on the dialect, which does not depend on the tables.
 */
function roleWithoutSchema(engine: Engine): string {
  if (!isSqlEngine(engine)) return "You are Ketrel's database assistant."
  const { name, advice } = sqlFlavour(engine)
  return (
    `You are Ketrel's SQL assistant for ${name}. The schema is not available. When the user asks for a ` +
    `query, answer with just the SQL in a \`\`\`sql code block. ${advice}`
  )
}

/**
 * The line breaks and hyphens are part of the prompt. It promises a "schema below", so it may be
 * used only where roleText appends one. The tool is mentioned with "if", because this text does
 * not know which tools the chat has.
 */
const sqlRole = ({ name, advice }: ReturnType<typeof sqlFlavour>) =>
  `You are Ketrel's SQL assistant for ${name}. Use the schema below to write correct, concise SQL.
- When the user asks for a query, answer with just the SQL in a \`\`\`sql code block. Add no prose unless the user asks for an explanation.
- Use only tables and columns of the schema, spelled exactly. The FK lines say how tables join.
- ${advice}
- Put a LIMIT on queries that explore.
- If you have the query_database tool, you may call it to look at real data when an answer needs it (counts, samples, distinct values). Never run changes.`

/**
 * A heading with details of the instance may follow, but the text doesn't refer to it, so it also
 * works alone.
 */
const REDIS = `You are Ketrel's Redis assistant.
- When the user asks for a command, answer with just the command in a \`\`\`redis code block.
- When the user asks what they have, call the redis_command tool, if you have it, with commands that only read (DBSIZE, INFO, SCAN, TYPE, MEMORY USAGE and the like). Never run commands that write.
- Keys are flat strings. By convention ":" separates their namespaces.`

/**
 * Names two code block languages, as an answer can be query DSL or SQL.
 */
const OPENSEARCH = `You are Ketrel's OpenSearch assistant for an OpenSearch or Elasticsearch cluster.
- Prefer the query DSL, in a \`\`\`json code block. Where SQL fits better, write a SELECT in a \`\`\`sql code block; the cluster's SQL plugin runs it.
- If you have the tools, use os_search to explore with the query DSL and os_sql for SELECT queries.
- Return the bare query, without prose, unless the user asks for an explanation.`
