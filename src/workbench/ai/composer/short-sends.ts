// What leaves with the next message, in the few words that fit below its box: "12 tables + tab + 2 images".

/** `sends` is the long form, whose parts are joined by " · ". */
export function shortSends(sends: string): string {
  const parts = sends.split(' · ')
  const valueOf = (name: string) =>
    parts.find((part) => part.startsWith(`${name}: `))?.slice(name.length + 2)
  const images = Number(valueOf('Images') ?? 0)
  const notes = valueOf('Memory')
  const isWithTab = valueOf('Current tab') === 'sent'
  const data = [
    databasePart(valueOf('Schema'), valueOf('Overview')),
    isWithTab && 'tab',
    images > 0 && (images === 1 ? '1 image' : `${images} images`),
  ]
  const shown = [data.filter(Boolean).join(' + '), notes && `Memory: ${notes}`]
  return shown.filter(Boolean).join(' · ')
}

function databasePart(schema: string | undefined, overview: string | undefined) {
  if ([schema, overview].includes('off')) return 'Schema off'
  return schema ?? (overview && 'Overview')
}
