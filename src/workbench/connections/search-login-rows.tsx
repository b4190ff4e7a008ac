// OpenSearch takes a user with a password, an API key, or a signature by AWS.

import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../ui/select'
import type { SearchForm } from './connection-form'
import { FormRow, TextRow } from './form-row'
import { useFormView } from './form-view'
import { LoginRows } from './login-rows'
import { changeForm } from './use-connection-editor'

const LOGINS = { basic: 'User and password', apiKey: 'API key', sigv4: 'AWS signature' }
const SERVICES = { es: 'Managed domain', aoss: 'Serverless' }

export function SearchLoginRows() {
  const { form, stored } = useFormView()
  const { search } = form
  return (
    <>
      <ChoiceRow id="conn-auth" label="Log in with" field="auth" choices={LOGINS} />
      {search.auth === 'basic' && <LoginRows />}
      {search.auth === 'apiKey' && (
        <SearchRow
          id="conn-api-key"
          label="API key"
          field="apiKey"
          secret
          isStored={stored.has('apiKey')}
        />
      )}
      {search.auth === 'sigv4' && (
        <>
          <ChoiceRow id="conn-aws-service" label="Service" field="awsService" choices={SERVICES} />
          <SearchRow id="conn-aws-region" label="Region" field="awsRegion" />
          <SearchRow id="conn-aws-key-id" label="Access key ID" field="awsAccessKeyId" />
          <SearchRow
            id="conn-aws-secret"
            label="Secret access key"
            field="awsSecretAccessKey"
            secret
            isStored={stored.has('awsSecretAccessKey')}
          />
          <SearchRow
            id="conn-aws-token"
            label="Session token"
            field="awsSessionToken"
            secret
            placeholder="None"
            isStored={stored.has('awsSessionToken')}
          />
        </>
      )}
      <SearchRow id="conn-path" label="Path" field="pathPrefix" placeholder="None" />
      <SearchRow
        id="conn-nodes"
        label="More nodes"
        field="nodes"
        placeholder="None"
        hint="Addresses with commas between them. They get the same login."
      />
    </>
  )
}

interface SearchRowProps {
  id: string
  label: string
  field: Exclude<keyof SearchForm, 'auth' | 'awsService'>
  secret?: boolean
  isStored?: boolean
  placeholder?: string
  hint?: string
}

function SearchRow({ field, isStored = false, placeholder, ...row }: SearchRowProps) {
  const { form } = useFormView()
  return (
    <TextRow
      {...row}
      value={form.search[field]}
      placeholder={isStored ? 'Unchanged' : placeholder}
      onChange={(to, value) => ({ ...to, search: { ...to.search, [field]: value } })}
    />
  )
}

function ChoiceRow<Field extends 'auth' | 'awsService'>({
  id,
  label,
  field,
  choices,
}: {
  id: string
  label: string
  field: Field
  choices: Readonly<Record<SearchForm[Field], string>>
}) {
  const { form } = useFormView()
  return (
    <FormRow id={id} label={label}>
      {(control) => (
        <Select
          value={form.search[field]}
          onValueChange={(value) =>
            changeForm((to) => ({ ...to, search: { ...to.search, [field]: value } }))
          }
        >
          <SelectTrigger {...control} className="w-50">
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {Object.entries<string>(choices).map(([value, name]) => (
              <SelectItem key={value} value={value}>
                {name}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      )}
    </FormRow>
  )
}
