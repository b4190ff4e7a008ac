// SQLite's compiled part fits one major version of Node.js. After an update, a running Ketrel starts new processes with
// the new version, which can't load that part.

export function isNodeUpdated(error: unknown): boolean {
  return (error as { readonly code?: unknown }).code === 'ERR_DLOPEN_FAILED'
}

export const NODE_UPDATED =
  'Node.js was updated while Ketrel was open. Restart Ketrel to open SQLite files again.'
