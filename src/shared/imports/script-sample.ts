// How much of a SQL file does its preview hold? Checks that use the preview must know what may be missing.

export const SAMPLE_STATEMENTS = 20
export const SAMPLE_STATEMENT_LENGTH = 400 // of each
