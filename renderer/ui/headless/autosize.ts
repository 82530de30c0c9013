import { port } from '#platform/page/index.ts'
import { setStyleProps } from './document/inline-style.ts'

/**
 * Text areas that grow with their text. The view says between which heights with `data-autosize-min-rows` and
 * `data-autosize-max-rows`; texts that it sets itself show in `data-autosize-sig`.
 */

/** Fits the height of a text area to its text, again whenever that may have changed. */
export const AutoResizeTextarea = port('ui/AutoResizeTextarea', (area: HTMLTextAreaElement) => {
  const stopped = new AbortController()
  const { signal } = stopped
  const measure = () => {
    if (!signal.aborted) autosizeTextarea(area)
  }
  measure()
  requestAnimationFrame(measure)
  document.fonts.ready.then(measure)
  for (const type of ['input', 'change', 'compositionend']) area.addEventListener(type, measure, { signal })
  window.visualViewport?.addEventListener('resize', measure, { signal })

  const changes = new MutationObserver(measure)
  const limits = ['data-autosize-min-rows', 'data-autosize-max-rows']
  changes.observe(area, { attributeFilter: ['data-autosize-sig', 'rows', 'placeholder', ...limits] })
  let width = area.clientWidth
  const sizes = new ResizeObserver(() => {
    if (area.clientWidth === width) return // only the height, which is ours
    width = area.clientWidth
    requestAnimationFrame(measure) // a new height may not come up in the same frame
  })
  sizes.observe(area)

  return {
    detach() {
      stopped.abort()
      changes.disconnect()
      sizes.disconnect()
    },
  }
})

/** A short text that changes with the given one. */
export function autosizeSignature(text: string): string {
  let hash = 2166136261
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16777619)
  return `${text.length}:${(hash >>> 0).toString(36)}`
}

export function autosizeTextarea(area: HTMLTextAreaElement): void {
  if (!area.isConnected || (area.clientWidth === 0 && area.scrollHeight === 0)) return
  const style = getComputedStyle(area)
  const px = (value: string) => Number.parseFloat(value) || 0
  const borders = style.boxSizing === 'border-box' ? px(style.borderTopWidth) + px(style.borderBottomWidth) : 0
  const frame = px(style.paddingTop) + px(style.paddingBottom) + borders
  const heightOf = (rows: number) => rows && rows * readLineHeight(style) + frame
  const least = Math.max(px(style.minHeight), heightOf(readRowsAttribute(area, 'data-autosize-min-rows')))
  const most =
    px(style.maxHeight) || heightOf(readRowsAttribute(area, 'data-autosize-max-rows')) || Number.POSITIVE_INFINITY

  const { scrollTop } = area
  // A page that got shorter meanwhile would scroll.
  const keptFree = area.clientHeight - px(style.paddingTop) - px(style.paddingBottom) + px(style.marginBottom)
  const restoreMargin = setStyleProps(area, { 'margin-bottom': `${keptFree}px` })
  area.style.overflowY = 'hidden'
  area.style.height = '0px'
  const needed = area.scrollHeight + borders
  restoreMargin()
  const height = Math.min(most, Math.max(least, needed))
  area.style.height = height > 0 ? `${Math.ceil(height)}px` : ''
  if (needed <= most + 1) return
  area.style.overflowY = 'auto'
  area.scrollTop = scrollTop
}

/** In pixels; browsers say only "normal" where a style sheet gives none. */
export const readLineHeight = ({
  lineHeight,
  fontSize,
}: Pick<CSSStyleDeclaration, 'lineHeight' | 'fontSize'>): number =>
  positive(lineHeight) || 1.45 * (positive(fontSize) || 16)

/** A number of rows above 0, else 0. */
export const readRowsAttribute = (area: Element, name: string): number =>
  positive(String(Number.parseInt(area.getAttribute(name) ?? '', 10)))

const positive = (text: string): number => {
  const value = Number.parseFloat(text)
  return Number.isFinite(value) && value > 0 ? value : 0
}
