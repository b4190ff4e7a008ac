// Keeps the current values of the settings that a server reports by itself whenever they change.

import type pg from 'pg'

const reportedBy = new WeakMap<pg.Client, Map<string, string>>()

/** Starts to keep a client's settings. To be called before the client connects. */
export function noteReportedSettings(client: pg.Client): void {
  const reported = new Map<string, string>()
  reportedBy.set(client, reported)
  client.connection.on('parameterStatus', ({ parameterName, parameterValue }: ParameterStatus) =>
    reported.set(parameterName, parameterValue),
  )
}

/** Returns the current value; undefined when this server does not report the setting. */
export function reportedSetting(
  client: pg.Client,
  name:
    | 'client_encoding'
    | 'server_encoding'
    | 'DateStyle'
    | 'IntervalStyle'
    | 'standard_conforming_strings',
): string | undefined {
  return reportedBy.get(client)?.get(name)
}

interface ParameterStatus {
  readonly parameterName: string
  readonly parameterValue: string
}
