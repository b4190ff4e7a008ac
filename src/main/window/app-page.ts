// Which page the window may show, and what becomes of every other address. The page reaches databases,
// files and secrets, so nothing else may ever take its place.

import { pathToFileURL } from 'node:url'
import type { PageRules, SystemActions, WindowSetup } from '../../desktop/desktop-shell'
import { logger } from '../log/logger'

const EXTERNAL_PROTOCOLS = ['https:', 'http:', 'mailto:']
const ALLOWED_PERMISSIONS = ['clipboard-sanitized-write']

/** The packaged page, or the development server that takes its place. */
export type PageEntry = WindowSetup['page']

/**
 * Whether the address is that of our page, whatever its query and fragment. Every
 * address of a development server is.
 */
export function isAppUrl(url: string, { file, devUrl }: PageEntry): boolean {
  if (!URL.canParse(url)) return false
  const { protocol, host, pathname, origin } = new URL(url)
  if (devUrl && URL.canParse(devUrl) && origin === new URL(devUrl).origin) return true
  const ignoringCase = (address: string) =>
    process.platform === 'win32' ? address.toLowerCase() : address
  return ignoringCase(`${protocol}//${host}${pathname}`) === ignoringCase(pathToFileURL(file).href)
}

export function isSafeExternalUrl(url: string): boolean {
  return URL.canParse(url) && EXTERNAL_PROTOCOLS.includes(new URL(url).protocol)
}

export function openExternalIfSafe(url: string, system: Pick<SystemActions, 'openExternal'>): void {
  if (isSafeExternalUrl(url)) return system.openExternal(url)
  const start = url.slice(0, 200)
  logger.warn('[ketrel] blocked external URL with disallowed scheme:', start)
}

export function pageRules(system: SystemActions, entry: PageEntry): PageRules {
  return {
    isAppUrl: (url) => isAppUrl(url, entry),
    openOutside: (url) => openExternalIfSafe(url, system),
    grantedPermissions: ALLOWED_PERMISSIONS,
  }
}
