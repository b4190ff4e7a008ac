// The script's end of the talk with the shell: messages out, and requests that are answered later.
import {
  SHELL_BINDING,
  type FromShellUi,
  type ShellUiRequests,
  type ToShellUi,
} from '../../shared/shell/ui-messages'

interface Waiting {
  resolve(reply: never): void
  reject(refusal: Error): void
}

export type AskDisk = <Name extends keyof ShellUiRequests>(
  name: Name,
  params: ShellUiRequests[Name]['params'],
) => Promise<ShellUiRequests[Name]['reply']>

const waiting = new Map<number, Waiting>()
let lastRequest = 0

export function tellShell(message: FromShellUi): void {
  const binding = (globalThis as unknown as Record<string, (text: string) => void>)[SHELL_BINDING]
  binding?.(JSON.stringify(message))
}

/** Asks the shell about folders and files. Errors have a message for the user. */
export const askDisk: AskDisk = (name, params) =>
  new Promise((resolve, reject) => {
    const request = ++lastRequest
    waiting.set(request, { resolve, reject })
    tellShell({ type: 'request', request, name, params } as FromShellUi)
  })

export function settleRequest(message: Extract<ToShellUi, { type: 'reply' | 'refusal' }>): void {
  const asked = waiting.get(message.request)
  waiting.delete(message.request)
  if (message.type === 'reply') asked?.resolve(message.reply as never)
  else asked?.reject(new Error(message.message))
}
