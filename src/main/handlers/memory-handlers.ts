// The user's notes about a database: shown, written and removed. They belong to saved connections only.

import {
  MemoryAddRequest,
  MemoryDeleteRequest,
  MemoryUpdateRequest,
} from '../../shared/ai/memory-notes'
import { isMemoryEnabled } from '../../shared/ai/memory-prompt'
import { addMemory, deleteMemory, listMemory, updateMemory } from '../ai/memory/memory-store'
import type { AppContext } from '../app-context'
import { knownSecretsFor } from '../connections/known-secrets'
import type { Handlers } from './register-handlers'
import { validated } from './validated'

export function memoryHandlers(app: AppContext) {
  const { database, settings, vault } = app
  const secretsOf = (connectionId: string) => knownSecretsFor(connectionId, app)

  return {
    'ketrel:memory:list': (_sender, connectionId) =>
      listMemory(database, savedConnection(connectionId)),
    'ketrel:memory:add': (_sender, sent) => {
      const request = validated(MemoryAddRequest, sent)
      const connectionId = savedConnection(request.connectionId)
      if (request.source === 'agent' && !isMemoryEnabled(connectionId, settings.read())) {
        return { ok: false, error: 'Memory is off for this connection.' }
      }
      return addMemory(database, request, secretsOf(connectionId))
    },
    'ketrel:memory:update': (_sender, sent) => {
      const request = validated(MemoryUpdateRequest, sent)
      return updateMemory(database, request, secretsOf(savedConnection(request.connectionId)))
    },
    'ketrel:memory:delete': (_sender, sent) => {
      const { connectionId, id } = validated(MemoryDeleteRequest, sent)
      deleteMemory(database, savedConnection(connectionId), id)
    },
  } satisfies Handlers

  function savedConnection(id: unknown): string {
    if (typeof id !== 'string' || id === '') throw new Error('connectionId must be a string')
    if (vault.listConnections().some((connection) => connection.id === id)) return id
    throw new Error('Notes can only be kept for a saved connection.')
  }
}
