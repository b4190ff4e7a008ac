/** The address of a server, or dots while others may be looking. */
export function hostLabel(presenting: boolean, host: string, port?: number): string {
  if (presenting) return '•••'
  return port ? `${host}:${port}` : host
}

/** Replaces the addresses in a text that a server has written, such as what it says of its clients. */
export function withoutAddresses(presenting: boolean, text: string): string {
  return presenting ? text.replace(IPV6, '•••').replace(IPV4, '•••') : text
}

const IPV4 = /(?<![\w.])\d{1,3}(?:\.\d{1,3}){3}(?::\d{1,5})?(?!\w|\.\d)/g
// Either with "::" or with all eight groups, or a time of day would be one.
const IPV6 =
  /(?<![\w:.])\[?(?=[\da-f:]{0,35}::|(?:[\da-f]{1,4}:){7})(?:[\da-f]{0,4}:){2,8}(?:\d{1,3}(?:\.\d{1,3}){3}|[\da-f]{0,4})(?:%\w{1,15})?\]?(?::\d{1,5})?(?![\w:])/gi
