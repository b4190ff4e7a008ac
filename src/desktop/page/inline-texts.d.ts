/** The bundler puts the file's text in place of the import. */
declare module '*?inline' {
  const text: string
  export default text
}
