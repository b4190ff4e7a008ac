// Ends a tool call with a text for the model of the client, and with a reason for the audit log.

export interface RefusalDetails {
  readonly outcome: 'denied' | 'error'
  readonly reason?: string // absent when the text says it best
}

export class ToolRefusal extends Error {
  readonly outcome: RefusalDetails['outcome']
  readonly reason: string

  constructor(text: string, { outcome, reason = text }: RefusalDetails) {
    super(text)
    this.outcome = outcome
    this.reason = reason
  }
}
