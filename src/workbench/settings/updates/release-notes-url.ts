// Where the notes of a release stand. The page is a setting of the build; without it there is none.

const page = import.meta.env.VITE_RELEASE_NOTES_PAGE as string | undefined

/** Undefined for a version that has no page. */
export function releaseNotesUrl(version: string): string | undefined {
  const isRelease = /^\d+\.\d+\.\d+(-[A-Za-z0-9.-]+)?$/.test(version)
  return page && isRelease ? `${page}v${version}` : undefined
}
