// The user's own choice to mask a column or to show it, where the automatic detection is wrong.
// Names are kept and compared trimmed and in lower case.

import type { MaskRule } from '../settings/settings-shape'

export const EMPTY_MASK_RULES: MaskRule = { sensitive: [], plain: [] }

export function normaliseColumnKey(name: string): string {
  return name.trim().toLowerCase()
}

export function namesColumn(names: readonly string[], name: string): boolean {
  const key = normaliseColumnKey(name)
  return names.some((other) => normaliseColumnKey(other) === key)
}

export function withSensitiveColumn({ sensitive, plain }: MaskRule, name: string): MaskRule {
  return { sensitive: withName(sensitive, name), plain: withoutName(plain, name) }
}

export function withPlainColumn({ sensitive, plain }: MaskRule, name: string): MaskRule {
  return { sensitive: withoutName(sensitive, name), plain: withName(plain, name) }
}

export function withoutColumnRule({ sensitive, plain }: MaskRule, name: string): MaskRule {
  return { sensitive: withoutName(sensitive, name), plain: withoutName(plain, name) }
}

function withName(names: string[], name: string): string[] {
  return namesColumn(names, name) ? names : [...names, normaliseColumnKey(name)]
}

function withoutName(names: string[], name: string): string[] {
  return names.filter((other) => !namesColumn([other], name))
}
