// The messages of JSON-RPC 2.0 as a server answers them.

export type RpcId = string | number | null

export type RpcAnswer =
  | { readonly jsonrpc: '2.0'; readonly id: RpcId; readonly result: unknown }
  | { readonly jsonrpc: '2.0'; readonly id: RpcId; readonly error: RpcError }

export interface RpcError {
  readonly code: number
  readonly message: string
}

export const RPC = {
  parse: -32_700,
  invalidRequest: -32_600,
  methodNotFound: -32_601,
  invalidParams: -32_602,
  internal: -32_603,
}

export function rpcResult(id: RpcId, result: unknown): RpcAnswer {
  return { jsonrpc: '2.0', id, result }
}

/** The id is null where the request gave none that can be used. */
export function rpcError(id: RpcId, code: number, message: string): RpcAnswer {
  return { jsonrpc: '2.0', id, error: { code, message } }
}

export function isRequestId(value: unknown): value is string | number {
  return typeof value === 'string' || Number.isFinite(value)
}
