// What does a release consist of? Each release has a short YAML file that names its version and its files,
// one for every platform. Only the lines that Ketrel uses are read.

export interface ManifestFile {
  readonly url: string // its name beside the manifest
  readonly sha512: string // Base64
  readonly size?: number
}

export interface Manifest {
  readonly version: string
  readonly files: readonly ManifestFile[]
}

export function manifestNameFor(platform: string, processor: string): string {
  if (platform === 'darwin') return 'latest-mac.yml'
  if (platform !== 'linux') return 'latest.yml'
  return processor === 'arm64' ? 'latest-linux-arm64.yml' : 'latest-linux.yml'
}

/** Null without a version. A file without a digest could never be checked, so it is left out. */
export function parseManifest(text: string): Manifest | null {
  const version = valueOf(text, 'version')
  if (!version) return null
  const files: { url: string; sha512?: string; size?: number }[] = []
  let inFiles = false
  for (const line of text.split(/\r?\n/)) {
    if (/^\S/.test(line)) inFiles = /^files:\s*$/.test(line)
    if (!inFiles) continue
    const url = /^\s+-\s+url:(.*)$/.exec(line)?.[1]
    const [, key, value = ''] = /^\s+(sha512|size):(.*)$/.exec(line) ?? []
    const file = files.at(-1)
    if (url !== undefined) files.push({ url: unquoted(url) })
    else if (file && key === 'sha512') file.sha512 = unquoted(value)
    else if (file && key === 'size') file.size = Number(unquoted(value))
  }
  return {
    version,
    files: files.filter((file): file is ManifestFile => !!file.url && !!file.sha512),
  }
}

/** Returns the value of a key that begins its line. */
export function valueOf(text: string, key: string): string | undefined {
  const line = text
    .split(/\r?\n/)
    .find((line) => line.startsWith(`${key}:`) && line.slice(key.length + 1).trim())
  return line && unquoted(line.slice(key.length + 1))
}

function unquoted(value: string): string {
  return value.trim().replace(/^["']|["']$/g, '')
}
