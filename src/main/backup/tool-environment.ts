// The variables that PostgreSQL's programs start with: those of the application, but none that would lead
// them to another server or database than the one they are told.

export function toolEnvironment(own: Readonly<Record<string, string>>): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(([name]) => !/^PG/i.test(name))
  return { ...Object.fromEntries(inherited), ...own }
}
