// Where the shell tells what went wrong without stopping anything: the terminal, until the application
// gives it its own log.

export type ShellLog = Pick<Console, 'warn' | 'error'>

export let shellLog: ShellLog = console

export function setShellLog(log: ShellLog): void {
  shellLog = log
}
