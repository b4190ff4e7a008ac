// Gives the page the colours and fonts of the last time before anything is drawn. It stands in the
// head, outside the bundle, so that the first paint waits for it and for nothing else.
// What it reads is written by appearance/remembered-appearance.ts.
try {
  const { classes, variables } = JSON.parse(localStorage.getItem('ketrel.appearance'))
  document.documentElement.classList.add(...classes)
  for (const [name, value] of variables) document.documentElement.style.setProperty(name, value)
} catch {
  // Nothing kept yet: the style sheet's own look.
}
