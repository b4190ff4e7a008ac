// How often may a chat go back to its model with the results of tools? One last request, without tools, then
// asks for the answer in words.

export const MAX_TOOL_ROUNDS = 5
export const MAX_AGENT_TOOL_ROUNDS = 8
