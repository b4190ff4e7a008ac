// Is a dialog open that takes every click of the page behind it?

import { useSyncExternalStore } from 'react'

export function useModalOpen(): boolean {
  return useSyncExternalStore(watchLock, isModalOpen)
}

const LOCK = 'data-scroll-locked' // which the page carries as long as a dialog or a menu is open

function watchLock(onChange: () => void): () => void {
  const observer = new MutationObserver(onChange)
  observer.observe(document.body, { attributeFilter: [LOCK] })
  return () => observer.disconnect()
}

function isModalOpen(): boolean {
  return document.body.hasAttribute(LOCK) && document.querySelector('[data-modal]') !== null
}
