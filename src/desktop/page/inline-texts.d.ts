/** The bundler puts the file in place of the import: a text, or the address of its data for a font. */
declare module '*?inline' {
  const content: string
  export default content
}
