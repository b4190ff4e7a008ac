// Does a call of PostgreSQL's set_config() change the session, and not only the transaction?

const TEXT = `'[^']*'`
const IN_BRACKETS = String.raw`\((?:[^()']|${TEXT}|\((?:[^()']|${TEXT})*\))*\)` // other calls among what it is given

/** A pattern for JavaScript and for PostgreSQL itself. */
export const SET_CONFIG_LASTS = String.raw`set_config\s*\((?!(?:[^()']|${TEXT}|${IN_BRACKETS})*,\s*(?:true|'t(?:rue)?'|'on')\s*\))`
