// What the page's fixed address answers: the files of the built workbench, or those of a development
// server. Nothing else of the disk can be read through it.
import { readdir, readFile } from 'node:fs/promises'
import { extname, join, sep } from 'node:path'
import { pathToFileURL } from 'node:url'
import { shellLog } from '../shell-log'

// The page's address leads to no server. It always stays the same, so that the page finds its storage
// again.
export const PAGE_ORIGIN = 'https://ketrel.invalid'
export const PAGE_ADDRESS = `${PAGE_ORIGIN}/index.html`

export interface PageFile {
  readonly status: number
  readonly headers: Readonly<Record<string, string>>
  readonly body: Uint8Array
}

export interface PageSource {
  readonly folder: string
  readonly devUrl?: string
  readonly icon?: string
}

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
}

/**
 * The address by which the application knows a page: the file behind it, or the development server's.
 * Other sites keep their own.
 */
export function reportedAddress(address: string, { folder, devUrl }: PageSource): string {
  if (!URL.canParse(address)) return address
  const url = new URL(address)
  if (url.origin !== PAGE_ORIGIN) return address
  const rest = url.search + url.hash
  if (devUrl) return new URL(url.pathname + rest, devUrl).href
  const path = filePath(url, folder)
  return path ? pathToFileURL(path).href + rest : address
}

export async function readPageFile(address: string, source: PageSource): Promise<PageFile> {
  const url = new URL(address)
  if (url.pathname === '/favicon.ico' && source.icon) return readDiskFile(source.icon)
  if (source.devUrl) return fetchFile(new URL(url.pathname + url.search, source.devUrl))
  const path = filePath(url, source.folder)
  if (!path) return missing
  return readDiskFile(path, url.pathname.startsWith('/assets/') ? NEVER_CHANGES : {})
}

const kept = new Map<string, Uint8Array>()

/**
 * Reads all files of the page into memory. An installer replaces them under a running Ketrel, whose page could
 * then open no screen that it has not shown yet.
 */
export async function keepPageFiles(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name)
    if (entry.isFile()) kept.set(path, await readFile(path))
  }
}

// The build names these files after their content. The browser keeps them, and their compiled scripts.
const NEVER_CHANGES = { 'Cache-Control': 'max-age=31536000, immutable' }

const missing: PageFile = { status: 404, headers: {}, body: new Uint8Array() }

function filePath(url: URL, folder: string): string | undefined {
  try {
    const path = join(folder, decodeURIComponent(url.pathname))
    return path.startsWith(folder + sep) && !path.includes('\0') ? path : undefined
  } catch {
    return undefined // a broken escape such as %E0%A4
  }
}

async function readDiskFile(path: string, headers: PageFile['headers'] = {}): Promise<PageFile> {
  try {
    const type = TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream'
    return {
      status: 200,
      headers: { 'Content-Type': type, ...headers },
      body: kept.get(path) ?? (await readFile(path)),
    }
  } catch {
    return missing
  }
}

async function fetchFile(url: URL): Promise<PageFile> {
  try {
    const response = await fetch(url, { redirect: 'error' })
    const type = response.headers.get('Content-Type')
    const body = new Uint8Array(await response.arrayBuffer())
    return { status: response.status, headers: type ? { 'Content-Type': type } : {}, body }
  } catch (cause) {
    shellLog.error(`[ketrel] the development server does not answer ${url.href}:`, cause)
    return { ...missing, status: 502 }
  }
}
