// How strictly does a connection URL ask for TLS? The clients of each engine have parameters of their own for
// it. One that is not known here is refused: passed over, it could leave a connection in plain text, or
// unchecked, that was to be safe.

import type { ConnectionEngine, TlsMode } from './connection-config'

type UrlTlsMode = Exclude<TlsMode, 'insecure'>

// "on" leaves open how the certificate is checked, which the next two may say. "ca" names who signs it.
type Wish = UrlTlsMode | 'on' | 'checked' | 'unchecked' | 'ca' | 'nothing'

const STRICTNESS: readonly UrlTlsMode[] = [
  'disable',
  'prefer',
  'require',
  'verify-ca',
  'verify-full',
]

/** Undefined where the URL leaves it open. Throws an error for the user. */
export function tlsModeOfUrl(
  engine: ConnectionEngine,
  parameters: URLSearchParams,
  { isOn }: { isOn: boolean }, // by its scheme
): UrlTlsMode | undefined {
  const wishes = new Set<Wish>(isOn ? ['on'] : [])
  for (const [name, value] of parameters) wishes.add(wishOf(engine, name, value.trim()))

  const named = STRICTNESS.findLast((mode) => wishes.has(mode))
  if (named === 'disable' && !wishes.has('on')) return 'disable'
  let mode: UrlTlsMode | undefined = named === 'disable' ? undefined : named
  if (wishes.has('on')) {
    mode = mode ? atLeast('require', mode) : wishes.has('unchecked') ? 'require' : 'verify-full'
  }
  if (wishes.has('checked')) {
    mode = mode && mode !== 'prefer' ? atLeast('verify-ca', mode) : 'verify-full'
  }
  if (wishes.has('ca') && mode !== 'prefer') mode = atLeast('verify-ca', mode ?? 'verify-ca')
  return mode
}

function atLeast(least: UrlTlsMode, mode: UrlTlsMode): UrlTlsMode {
  return STRICTNESS.indexOf(mode) < STRICTNESS.indexOf(least) ? least : mode
}

const MODES: Readonly<Record<string, Wish>> = {
  disable: 'disable',
  disabled: 'disable',
  allow: 'prefer',
  prefer: 'prefer',
  preferred: 'prefer',
  require: 'require',
  required: 'require',
  trust: 'require',
  'skip-verify': 'require',
  'no-verify': 'require',
  'verify-ca': 'verify-ca',
  'verify-full': 'verify-full',
  'verify-identity': 'verify-full',
}

const CLICKHOUSE_MODES: typeof MODES = { ...MODES, strict: 'verify-full', none: 'require' }

const yesOrNo = (yes: Wish, no: Wish): typeof MODES => ({
  '': yes,
  true: yes,
  1: yes,
  yes,
  on: yes,
  false: no,
  0: no,
  no,
  off: no,
})

const SWITCH: typeof MODES = { ...MODES, ...yesOrNo('on', 'disable') }
const CHECKS = yesOrNo('checked', 'unchecked')
const CHECKS_NOT = yesOrNo('unchecked', 'checked')

/** By their names in small letters, without "-" and "_", which the clients write differently. */
const PARAMETERS: Readonly<Record<string, typeof MODES | Wish>> = {
  sslmode: { ...MODES, '': 'nothing' },
  ssl: SWITCH,
  tls: SWITCH,
  secure: SWITCH,
  usessl: yesOrNo('require', 'disable'),
  usetls: yesOrNo('require', 'disable'),
  requiressl: yesOrNo('require', 'nothing'),
  ssldisabled: yesOrNo('disable', 'nothing'),

  verify: CHECKS,
  verifycerts: CHECKS,
  verifyservercertificate: CHECKS,
  sslverify: CHECKS,
  sslverifycert: CHECKS,
  sslverifyidentity: CHECKS,
  sslverifyservercert: CHECKS,
  skipverify: CHECKS_NOT,
  tlsskipverify: CHECKS_NOT,
  trustservercertificate: CHECKS_NOT,
  sslaccept: { strict: 'checked', 'accept-invalid-certs': 'unchecked' },
  sslcertreqs: {
    required: 'checked',
    'cert-required': 'checked',
    optional: 'unchecked',
    'cert-optional': 'unchecked',
    none: 'unchecked',
    'cert-none': 'unchecked',
  },

  // Files are chosen in the form. Without them the server is the one to refuse.
  sslca: 'ca',
  sslcacert: 'ca',
  sslcacerts: 'ca',
  sslrootcert: 'ca',
  sslcert: 'nothing',
  sslcertfile: 'nothing',
  sslidentity: 'nothing',
  sslkey: 'nothing',
  sslkeyfile: 'nothing',
  sslpassword: 'nothing',
  // How TLS begins.
  sslcertmode: 'nothing',
  sslcompression: 'nothing',
  sslnegotiation: 'nothing',
  sslsni: 'nothing',
  // Old versions and weak ciphers are never offered.
  sslminprotocolversion: 'nothing',
  sslmaxprotocolversion: 'nothing',
  enabledtlsprotocols: 'nothing',
  tlsversion: 'nothing',
  tlsversions: 'nothing',
  sslcipher: 'nothing',
  sslciphers: 'nothing',
  tlsciphersuites: 'nothing',
}

const IS_ABOUT_TLS = /ssl|tls|secure|cert|verif|encrypt/

function wishOf(engine: ConnectionEngine, name: string, value: string): Wish {
  const key = name.toLowerCase().replaceAll(/[-_]/g, '')
  if (key === 's' && engine === 'clickhouse') return wishOf(engine, 'secure', value)
  const known = Object.hasOwn(PARAMETERS, key) ? PARAMETERS[key]! : undefined
  if (!known) {
    if (!IS_ABOUT_TLS.test(key)) return 'nothing'
    throw new Error(
      `Ketrel does not know what "${name}" in this URL means for TLS. Leave it out, and set TLS in the form.`,
    )
  }
  if (known === 'ca') return value === 'system' ? 'verify-full' : 'ca'
  if (typeof known === 'string') return known
  if (value.startsWith('{')) return wishOfOptions(name, value)
  const words = key === 'sslmode' && engine === 'clickhouse' ? CLICKHOUSE_MODES : known
  const word = value.toLowerCase()
  const wish = words[word.replaceAll('_', '-')]
  if (!wish) throw new Error(`Unknown ${name} "${word}"`)
  return wish
}

/** Node's MySQL client takes the options of its TLS socket as JSON. */
function wishOfOptions(name: string, json: string): Wish {
  try {
    const { rejectUnauthorized } = JSON.parse(json) as { rejectUnauthorized?: unknown }
    return rejectUnauthorized === false ? 'require' : 'on'
  } catch (cause) {
    throw new Error(`Unknown ${name} "${json}"`, { cause })
  }
}
