// The window shows the workbench and nothing else: other pages open in the user's own browser.

export function sendLinksOutside(openOutside: (address: string) => void): void {
  const onClick = (event: MouseEvent) => {
    const link = event.composedPath().find(isLink)
    if (!link || event.defaultPrevented || staysHere(link)) return
    event.preventDefault()
    openOutside(link.href)
  }
  addEventListener('click', onClick)
  addEventListener('auxclick', (event) => {
    if (event.button === 1) onClick(event) // the middle button opens a new window
  })

  window.open = (url) => {
    if (url) openOutside(new URL(url, document.baseURI).href)
    return null
  }
}

function isLink(target: EventTarget): target is HTMLAnchorElement {
  return target instanceof HTMLAnchorElement && target.href !== ''
}

function staysHere(link: HTMLAnchorElement): boolean {
  const place = link.href.replace(/#.*/, '')
  return link.hasAttribute('download') || place === location.href.replace(/#.*/, '')
}
