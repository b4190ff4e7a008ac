// A model that is refused asks again and again, and many servers lock an account after a few refused logins. So once the
// server has refused a saved login, no client tries it before the user has changed that connection or opened one.

import { isDeepStrictEqual } from 'node:util'
import { isRefusedLogin } from '../../../shared/connections/login-refused'
import { errorText } from '../../../shared/errors/error-text'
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
    if (last && isDeepStrictEqual(last.asOf, asOf)) {
      throw new Error(`${errorText(last.error)} — ${AN_OLD_ANSWER}`, { cause: last.error })
    }
    try {
      return await read()
    } catch (error) {
      if (isRefusedLogin(error)) refusals.set(id, { asOf, error })
      throw error
    }
  }
}

const AN_OLD_ANSWER =
  'this is the answer to an earlier login, which was not sent again, since that can lock the account. ' +
  'Connect to it in Ketrel, or save the connection with the right password, and ask once more.'
