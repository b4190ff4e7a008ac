// What the arguments of a launch ask to open. Links and files come as they are, from the desktop; the rest is how
// the `ketrel` command hands its own words on.

import { isDeepLink } from '../../shared/workspace/deep-link'

export type LaunchRequest =
  | { readonly kind: 'link'; readonly link: string }
  | { readonly kind: 'open'; readonly targets: readonly string[] }
  | {
      readonly kind: 'import'
      readonly file: string
      readonly into: string
      readonly table: string
    }

/** Returns the requests in the order in which they are to be answered. */
export function launchRequests(args: readonly string[]): LaunchRequest[] {
  const valueOf = (flag: string) => args.find((arg) => arg.startsWith(flag))?.slice(flag.length)
  const target = valueOf('--ketrel-open=')
  const named = args.filter((arg) => arg !== '' && !arg.startsWith('-') && !isDeepLink(arg))
  const file = valueOf('--ketrel-import=')
  const into = valueOf('--ketrel-into=')
  const table = valueOf('--ketrel-table=')
  return [
    ...args.filter(isDeepLink).map((link) => ({ kind: 'link', link }) as const),
    ...(target ? [{ kind: 'open', targets: [target] } as const] : []),
    ...(named.length > 0 ? [{ kind: 'open', targets: named } as const] : []),
    ...(file && into && table ? [{ kind: 'import', file, into, table } as const] : []),
  ]
}
