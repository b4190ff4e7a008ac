// A model that is refused asks again and again, and many servers lock an account after a few refused logins. So once the
// server has refused a saved login, no client tries it before the user has changed that connection or opened one.

import { isDeepStrictEqual } from 'node:util'
import { isRefusedLogin } from '../../../shared/connections/login-refused'
import type { ToolSources } from './bind-tool-services'

type WhileLoginWorks = <Answer>(id: string, read: () => Promise<Answer>) => Promise<Answer>

export function loginGuard({
  vault,
  session,
}: Pick<ToolSources, 'vault' | 'session'>): WhileLoginWorks {
  const refusals = new Map<string, { readonly asOf: unknown; readonly error: unknown }>()

  return async (id, read) => {
    const asOf = [vault.getFullConnection(id), session.sessionEpoch]
    const last = refusals.get(id)
    if (last && isDeepStrictEqual(last.asOf, asOf)) throw last.error
    try {
      return await read()
    } catch (error) {
      if (isRefusedLogin(error)) refusals.set(id, { asOf, error })
      throw error
    }
  }
}
