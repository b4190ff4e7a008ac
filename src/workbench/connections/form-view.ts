// What every field of the connection form needs to know of the others.

import { createContext, useContext } from 'react'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import type { ConnectionForm } from './connection-form'
import type { FormProblems } from './form-problems'
import type { StoredSecret } from './stored-secrets'

export interface FormView {
  readonly form: ConnectionForm
  readonly saved: ConnectionConfig | null
  readonly problems: FormProblems // that are shown
  readonly stored: ReadonlySet<StoredSecret>
}

export const FormViewContext = createContext<FormView | null>(null)

export function useFormView(): FormView {
  const view = useContext(FormViewContext)
  if (!view) throw new Error('This field stands outside the connection form.')
  return view
}
