/** How wide a person has made the sidebar, in pixels. The style sheets take it from the document; this browser keeps it. */

const KEY = 'vx.sidebar.width.v1'

export const sidebarWidths = { least: 216, usual: 264, most: 340 }

/** Gives the width that the sidebar has now. */
export function setSidebarWidth(widthPx: number): number {
  const width = Math.round(Math.min(sidebarWidths.most, Math.max(sidebarWidths.least, widthPx)))
  document.documentElement.style.setProperty('--vx-sidebar-width', `${width}px`)
  return width
}

export function storeSidebarWidth(widthPx: number): void {
  try {
    localStorage.setItem(KEY, String(widthPx))
  } catch {
    // It stays until the page is left.
  }
}

/** The usual one, unless another is stored that makes sense. */
export function readSidebarWidth(): number {
  try {
    const stored = Number(localStorage.getItem(KEY))
    return stored >= sidebarWidths.least && stored <= sidebarWidths.most ? stored : sidebarWidths.usual
  } catch {
    return sidebarWidths.usual
  }
}
