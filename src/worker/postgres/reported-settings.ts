// Some settings of a session the server tells by itself, whenever they change. What are they now?

import type pg from 'pg'

const reportedBy = new WeakMap<pg.Client, Map<string, string>>()

/** Before the client connects. */
export function noteReportedSettings(client: pg.Client): void {
  const reported = new Map<string, string>()
  reportedBy.set(client, reported)
  client.connection.on('parameterStatus', ({ parameterName, parameterValue }: ParameterStatus) =>
    reported.set(parameterName, parameterValue),
  )
}

/** Undefined for one that this server does not tell. */
export function reportedSetting(
  client: pg.Client,
  name: 'client_encoding' | 'DateStyle' | 'IntervalStyle',
): string | undefined {
  return reportedBy.get(client)?.get(name)
}

interface ParameterStatus {
  readonly parameterName: string
  readonly parameterValue: string
}
