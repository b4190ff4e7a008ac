// Speaks as Claude Code does in its print mode. Where it was not told otherwise it has the habits that once cost
// something: it sends files that a message names, takes a slash for a command, and soon gives up on a slow tool.
import { readFileSync } from 'node:fs'
import { createInterface } from 'node:readline'
import { parseArgs } from 'node:util'

const IMPATIENT_MS = 100

const [question] = process.argv.slice(2)
if (question === '--version') {
  console.log('2.1.290 (Claude Code)')
  process.exit(0)
}
if (question === '--help') {
  console.log('Options:\n  --effort <level>  Effort level for the current session')
  process.exit(0)
}
if (question === 'auth') {
  const account = JSON.parse(process.env.STAND_IN_ACCOUNT ?? 'null') ?? {
    loggedIn: true,
    authMethod: 'claude.ai',
    email: 'ann@example.org',
    subscriptionType: 'max',
  }
  console.log(JSON.stringify(account, null, 2))
  process.exit(account.loggedIn ? 0 : 1)
}

const { answer, connectTools } = await import('./answer.mjs') // slow, so not for a question about itself

/** @param {unknown} document */
const write = (document) => void process.stdout.write(`${JSON.stringify(document)}\n`)
/** @param {object} event */
const stream = (event) => write({ type: 'stream_event', parent_tool_use_id: null, event })
/** @param {string} result */
const end = (result, isError = false) => write({ type: 'result', is_error: isError, result })

const text = { type: /** @type {const} */ ('string') }
const flag = { type: /** @type {const} */ ('boolean') }
const { values: options } = parseArgs({
  options: {
    print: { ...flag, short: 'p' },
    'input-format': text,
    'output-format': text,
    verbose: flag,
    'include-partial-messages': flag,
    tools: text,
    'strict-mcp-config': flag,
    'mcp-config': text,
    'setting-sources': text,
    'no-session-persistence': flag,
    'system-prompt-file': text,
    'disable-slash-commands': flag,
    model: text,
    effort: text,
    allowedTools: text,
  },
})

const [[name, server] = []] = Object.entries(
  JSON.parse(readFileSync(options['mcp-config'] ?? '', 'utf8')).mcpServers,
)
const tools =
  server &&
  (await connectTools({
    url: server.url,
    token: server.headers.Authorization.replace('Bearer ', ''),
    timeoutMs: server.timeout ?? IMPATIENT_MS,
  }))
const system = readFileSync(options['system-prompt-file'] ?? '', 'utf8')

for await (const line of createInterface({ input: process.stdin })) {
  const ownTools = options.tools === '' ? [] : ['Bash']
  write({
    type: 'system',
    subtype: 'init',
    mcp_servers: name ? [{ name, status: 'connected' }] : [],
    tools: [...ownTools, ...(tools?.tools ?? []).map((tool) => `mcp__${name}__${tool.name}`)],
  })
  const { content } = JSON.parse(line).message
  if (content[0].text.startsWith('/')) {
    end('')
    continue
  }
  try {
    const messages = [
      { role: 'system', content: system },
      { role: 'user', content: withAttachments(content[0].text), images: content.slice(1) },
    ]
    const choices = { model: options.model, reasoning_effort: options.effort }
    await answer({ ...choices, messages }, tools, {
      begin: () => stream({ type: 'message_start' }),
      say: (text) => stream({ type: 'content_block_delta', delta: { type: 'text_delta', text } }),
    })
    end('')
  } catch (error) {
    if (/** @type {{ status?: number }} */ (error).status !== 401) end(String(error), true)
    for (const attempt of [1, 2, 3]) {
      write({ type: 'system', subtype: 'api_retry', attempt, error_status: 401 }) // and so on, for minutes
    }
  }
}

/** @param {string} text */
function withAttachments(text) {
  if (process.env.CLAUDE_CODE_DISABLE_ATTACHMENTS) return text
  return text.replace(/@(\/\S+)/g, (_, path) => readFileSync(path, 'utf8'))
}
