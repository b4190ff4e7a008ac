// How much of a SQL file its preview holds. Whoever judges the file by it must know what may be missing.

export const SAMPLE_STATEMENTS = 20
export const SAMPLE_STATEMENT_LENGTH = 400 // of each
