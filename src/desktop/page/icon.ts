// The shell's icons, drawn in a square of 24 like those of the workbench.

const SHAPES = {
  'arrow-up': 'm5 12 7-7 7 7M12 19V5',
  check: 'M20 6 9 17l-5-5',
  'circle-alert': 'M22 12a10 10 0 1 1-20 0 10 10 0 0 1 20 0ZM12 8v4M12 16h.01',
  database: 'M21 5a9 3 0 1 1-18 0 9 3 0 0 1 18 0ZM3 5v14a9 3 0 0 0 18 0V5M3 12a9 3 0 0 0 18 0',
  download: 'M12 15V3M21 15v4a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2v-4M7 10l5 5 5-5',
  folder: folder(''),
  'folder-plus': folder('M12 10v6M9 13h6'),
  'file-code': file('M10 12.5 8 15l2 2.5M14 12.5l2 2.5-2 2.5'),
  'file-table': file('M8 13h2M14 13h2M8 17h2M14 17h2'),
  'file-text': file('M10 9H8M16 13H8M16 17H8'),
  house:
    'M15 21v-8a1 1 0 0 0-1-1h-4a1 1 0 0 0-1 1v8M3 10a2 2 0 0 1 .709-1.528l7-6a2 2 0 0 1 2.582 0l7 6A2 2 0 0 1 21 10v9a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z',
  x: 'M18 6 6 18M6 6l12 12',
}

/**
 * Taken from the keys of `SHAPES`, so a shape added there is a valid name at once, and a misspelt
 * one fails to compile.
 */
export type IconName = keyof typeof SHAPES

export function icon(name: IconName, look = ''): SVGSVGElement {
  // An SVG element has to be made in its namespace. `createElement('svg')` would give an unknown
  // HTML element that draws nothing.
  const drawing = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  drawing.setAttribute('viewBox', '0 0 24 24')
  drawing.setAttribute('class', `icon ${look}`)
  drawing.setAttribute('aria-hidden', 'true')
  const path = document.createElementNS(drawing.namespaceURI, 'path')
  path.setAttribute('d', SHAPES[name])
  drawing.append(path)
  return drawing
}

/**
 * A declaration and not a constant, because `SHAPES` calls it further up while the module loads.
 * `inside` may be empty; the outline starts with an absolute move, so it lands in the same place
 * wherever `inside` ended.
 */
function folder(inside: string): string {
  return `${inside}M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z`
}

/**
 * Called early like `folder`, and joined in the same way.
 */
function file(inside: string): string {
  return `${inside}M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2zM14 2v5a1 1 0 0 0 1 1h5`
}
