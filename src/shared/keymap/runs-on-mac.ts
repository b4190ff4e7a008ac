// Are the keys pressed on a Mac? The browser that shows the page says so. Elsewhere nobody presses any.

const { navigator } = globalThis as { readonly navigator?: { readonly userAgent?: string } }

export const runsOnMac = navigator?.userAgent?.includes('Mac') === true
