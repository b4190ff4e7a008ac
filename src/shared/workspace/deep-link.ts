// What a `ketrel://` link asks for. Anybody can write one, on any web page, so it only ever proposes.

import { errorText } from '../errors/error-text'
import { prefillFromConnectionUrl } from '../connections/connection-url'
import type { ConnectionPrefill } from './launch-action'

export type ParsedDeepLink =
  | { readonly kind: 'connect'; readonly prefill: ConnectionPrefill }
  | { readonly kind: 'workspace'; readonly path: string }
  | { readonly kind: 'invalid'; readonly message: string }

const SCHEME = /^ketrel:\/\//i
const MAX_LINK_LENGTH = 4_096
const ABSOLUTE_PATH = /^(\/|[A-Za-z]:[/\\]|\\\\)/
const YES = ['1', 'true', 'yes', 'on']

export function isDeepLink(text: string): boolean {
  return SCHEME.test(text)
}

export function parseDeepLink(text: string): ParsedDeepLink {
  const link = text.trim()
  if (!isDeepLink(link)) return invalid('Not a ketrel:// link')
  if (link.length > MAX_LINK_LENGTH) return invalid('The link is too long')
  if (link.includes('\0') || !URL.canParse(link)) return invalid('The link is malformed')
  const { host, searchParams } = new URL(link)
  switch (host.toLowerCase()) {
    case 'connect':
      return parseConnect(searchParams)
    case 'open':
      return parseOpen(searchParams)
    default:
      return invalid(`Unknown link action "${host.toLowerCase()}"`)
  }
}

function parseConnect(parameters: URLSearchParams): ParsedDeepLink {
  const url = parameters.get('url')
  if (!url) return invalid('The link has no connection url')
  const name = parameters.get('name') ?? ''
  const readOnly = YES.includes((parameters.get('readonly') ?? '').toLowerCase())
  try {
    return { kind: 'connect', prefill: prefillFromConnectionUrl(url, { name, readOnly }) }
  } catch (error) {
    return invalid(errorText(error))
  }
}

function parseOpen(parameters: URLSearchParams): ParsedDeepLink {
  const path = parameters.get('workspace')
  if (!path) return invalid('The link names no workspace folder')
  if (path.includes('\0') || !ABSOLUTE_PATH.test(path)) {
    return invalid('The workspace path must be absolute')
  }
  return { kind: 'workspace', path }
}

function invalid(message: string): ParsedDeepLink {
  return { kind: 'invalid', message }
}
