// Speaks as the server of Codex does. It knows one feature less than newer ones, its user has two MCP servers, and
// it gives up on a slow tool unless it was told to wait. A ChatGPT account's newest model is listed only once the
// list was fetched anew, a moment after the start.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'

const IMPATIENT_SECONDS = 0.1
const THREAD = 'thread-1'
const TURN = 'turn-1'

const VERSION = '0.177.3'
const FETCH_MS = 150

if (process.argv[2] === '--version') {
  console.log(`codex-cli ${VERSION}`)
  process.exit(0)
}

/** @param {unknown} message */
const write = (message) => void process.stdout.write(`${JSON.stringify(message)}\n`)
/** @param {string} method @param {object} params */
const notify = (method, params) => write({ method, params: { threadId: THREAD, ...params } })

const args = process.argv.slice(3)
/** @param {string} option */
const given = (option) => args.filter((_, index) => args[index - 1] === option)
if (given('--disable').includes('goals')) {
  console.error('Error: Unknown feature flag: goals')
  process.exit(1)
}
/** @type {Record<string, any>} */
const ours = {}
for (const setting of given('-c')) {
  const [, name, value] = /^mcp_servers\.ketrel_chat\.(\w+)=(.*)$/.exec(setting) ?? []
  if (name && value) ours[name] = JSON.parse(value)
}
/** @type {Record<string, any>} */
let servers = { 'my.server': { command: 'cat' }, plain: { command: 'cat' }, ketrel_chat: ours }
const talking = () => import('./answer.mjs') // slow, so not for a question about itself
/** @type {import('./answer.mjs').Tools | undefined} */
let tools
let system = ''

const home = process.env.STAND_IN_HOME ?? ''
const account = JSON.parse(process.env.STAND_IN_ACCOUNT ?? 'null') ?? {
  type: 'chatgpt',
  email: 'ann@example.org',
  planType: 'pro',
}
const [newest, ...models] = listedModels()
if (account.type === 'chatgpt') {
  setTimeout(() => {
    if (newest) models.unshift(newest)
    const fetched = JSON.stringify({ fetched_at: new Date().toISOString() })
    writeFileSync(join(home, 'models_cache.json'), fetched)
  }, FETCH_MS).unref()
}

for await (const line of createInterface({ input: process.stdin })) {
  const { id, method, params } = JSON.parse(line)
  if (id === undefined || !method) continue
  const reply = await answerRequest(method, params)
  write({ id, ...reply })
  if (method === 'turn/start') void runTurn(params)
}
process.exit(0)

/** @param {string} method @param {any} params */
async function answerRequest(method, params) {
  switch (method) {
    case 'initialize':
      return { result: { userAgent: `ketrel/${VERSION} (Linux)`, codexHome: home } }
    case 'account/read':
      return { result: { account: account.type ? account : null, requiresOpenaiAuth: true } }
    case 'model/list': {
      const position = Number(params.cursor ?? 0)
      const isLast = position >= models.length - 1
      const nextCursor = isLast ? null : String(position + 1)
      return { result: { data: [models[position]], nextCursor } }
    }
    case 'config/read':
      return { result: { config: { mcp_servers: servers } } }
    case 'thread/start':
      for (const name of Object.keys(params.config)) {
        if (name !== 'mcp_servers') return { error: { message: `no such setting: ${name}` } }
      }
      system = params.developerInstructions
      await startServers(params.config.mcp_servers)
      return { result: { thread: { id: THREAD } } }
    case 'mcpServerStatus/list': {
      const data = Object.entries(servers).map(([name, { enabled = true }]) => ({
        name,
        runtimeStatus: enabled ? 'ready' : 'disabled',
      }))
      return { result: { data } }
    }
    case 'turn/start':
      return { result: { turn: { id: TURN } } }
    default:
      return { error: { message: `unknown method ${method}` } }
  }
}

/** @param {Record<string, any>} changed */
async function startServers(changed) {
  const { ketrel_chat: server, ...others } = changed
  servers = { ...servers, ...others, ...(server && { ketrel_chat: server }) }
  if (!server) return
  const name = 'ketrel_chat'
  const { connectTools } = await talking()
  tools = await connectTools({
    url: server.url,
    token: process.env[server.bearer_token_env_var] ?? '',
    timeoutMs: 1000 * (server.tool_timeout_sec ?? IMPATIENT_SECONDS),
  })
  notify('mcpServer/startupStatus/updated', { name, status: 'ready', error: null })
}

/** @param {{ input: any[], model?: string, effort?: string, serviceTier?: string }} params */
async function runTurn({ input: [{ text: content }, ...images], model, effort, serviceTier }) {
  notify('turn/started', { turn: { id: TURN } })
  if (content.includes('your own shell')) {
    notify('item/started', { item: { type: 'commandExecution', command: 'id' } })
    return void setInterval(() => {}, 1000) // a command that does not end
  }
  /** @type {string[]} */
  let pieces = []
  /** @param {string} delta */
  const stream = (delta) => notify('item/agentMessage/delta', { delta })
  /** @param {string} piece */
  const say = (piece) => {
    pieces.push(piece)
    if (pieces.length === 1) notify('item/started', { item: { type: 'agentMessage' } })
    else if (pieces.length === 2) pieces.forEach(stream)
    else stream(piece)
  }
  const endMessage = () => {
    if (pieces.length === 0) return
    // A message of one piece arrives whole.
    notify('item/completed', { item: { type: 'agentMessage', text: pieces.join('') } })
    pieces = []
  }
  const messages = [
    { role: 'system', content: system },
    { role: 'user', content, images },
  ]
  try {
    const { answer } = await talking()
    const choices = { model, reasoning_effort: effort, service_tier: serviceTier }
    await answer({ ...choices, messages }, tools, { begin: endMessage, say })
    endMessage()
    notify('turn/completed', { turn: { id: TURN, status: 'completed', error: null } })
  } catch (error) {
    const { status, message } = /** @type {Error & { status?: number }} */ (error)
    const reason = status === 401 ? 'unexpected status 401 Unauthorized' : message
    notify('turn/completed', { turn: { id: TURN, status: 'failed', error: { message: reason } } })
  }
}

function listedModels() {
  const efforts = ['low', 'medium', 'high', 'ultra'].map((reasoningEffort) => ({ reasoningEffort }))
  const fast = { id: 'fast', name: 'Fast', description: 'Answers sooner' }
  const model = { supportedReasoningEfforts: efforts, defaultReasoningEffort: 'high' }
  return [
    { ...model, model: 'gpt-6-astra', isDefault: true, serviceTiers: [fast] },
    { ...model, model: 'gpt-5.5', displayName: 'gpt-5.5' },
    { ...model, model: 'gpt-secret', hidden: true },
  ]
}
