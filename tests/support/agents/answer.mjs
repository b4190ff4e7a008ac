// How both stand-ins come to their answer: they ask the scripted model and call the tools that it wants, over
// MCP, as the real programs do.
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'

/**
 * @param {{ url: string, token: string, timeoutMs: number }} server
 */
export async function connectTools({ url, token, timeoutMs }) {
  const client = new Client({ name: 'stand-in', version: '1' })
  const headers = { Authorization: `Bearer ${token}` }
  await client.connect(
    new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }),
  )
  const { tools } = await client.listTools()
  return {
    tools,
    /** @param {string} name @param {Record<string, unknown>} args */
    async call(name, args) {
      const options = { timeout: timeoutMs }
      const result = await client.callTool({ name, arguments: args }, undefined, options)
      const [{ text }] = /** @type {[{ text: string }]} */ (result.content)
      return text
    },
  }
}

/** @typedef {Awaited<ReturnType<typeof connectTools>>} Tools */
/** @typedef {{ begin?: () => void, say: (text: string) => void }} Listener */

/**
 * Rejects with an error that has the `status` of the model's refusal.
 * @param {{ readonly messages: readonly unknown[], readonly [choice: string]: unknown }} request
 * @param {Tools | undefined} tools
 * @param {Listener} listener
 */
export async function answer({ messages, ...choices }, tools, { begin, say }) {
  const conversation = [...messages]
  const functions = tools?.tools.map(({ name, description, inputSchema }) => ({
    type: 'function',
    function: { name, description, parameters: inputSchema },
  }))
  for (;;) {
    const response = await fetch(`${process.env.STAND_IN_MODEL}/chat/completions`, {
      method: 'POST',
      body: JSON.stringify({ ...choices, messages: conversation, tools: functions }),
    })
    if (!response.ok) {
      throw Object.assign(new Error(await response.text()), { status: response.status })
    }
    begin?.()
    const calls = await readStream(response, say)
    if (calls.length === 0) return
    conversation.push({ role: 'assistant', tool_calls: calls })
    for (const { id, name, args } of calls) {
      const content = await tools?.call(name, JSON.parse(args))
      conversation.push({ role: 'tool', tool_call_id: id, content })
    }
  }
}

/** @param {Response} response @param {(text: string) => void} say */
async function readStream(response, say) {
  /** @type {{ id: string, name: string, args: string }[]} */
  const calls = []
  let text = ''
  for await (const bytes of response.body ?? []) {
    text += Buffer.from(bytes).toString('latin1') // a character may arrive in two halves
    const lines = text.split('\n')
    text = lines.pop() ?? ''
    for (const line of lines) {
      const data = Buffer.from(line, 'latin1').toString('utf8')
      if (!data.startsWith('data: {')) continue
      const { delta } = JSON.parse(data.slice(6)).choices[0]
      if (delta.content) say(delta.content)
      for (const { index, id, function: piece } of delta.tool_calls ?? []) {
        calls[index] ??= { id, name: piece.name, args: '' }
        calls[index].args += piece.arguments
      }
    }
  }
  return calls
}
