/*
 * Measures the selected tab within its tablist and writes the result to the indicator as six
 * `--active-tab-…` custom properties; `sized` tells the listener whether there was a box to
 * measure. Measuring happens at the start, on each change of the arguments and when the
 * ResizeObserver reports the list or a tab. These paths share `ids`, which has to be replaced
 * before measuring.
 */
import { port } from '#platform/page/index.ts'

interface TabIds {
  readonly tabs: ReadonlyArray<string>
  /** The place of the selected one. */
  readonly active: number
}

/** Tells the indicator's style where in its list the selected tab lies, in pixels. */
export const TrackIndicator = port<{ sized: boolean }, TabIds>('ui/Tabs/TrackIndicator', (indicator, args, emit) => {
  const { ownerDocument: document } = indicator
  let ids = args
  // Undefined at first, so the first measurement emits whatever it finds; later ones emit just
  // when the answer flips.
  let wasSized: boolean | undefined
  const measure = () => {
    const tab = document.getElementById(ids.tabs[ids.active] ?? '')
    const list = tab?.closest<HTMLElement>('[role=tablist]')
    const box = tab && list ? boxInList(tab, list) : null
    // Without a tab, a list or a size, the old numbers are removed rather than left standing.
    for (const side of sides) {
      if (box) indicator.style.setProperty(`--active-tab-${side}`, `${box[side]}px`)
      else indicator.style.removeProperty(`--active-tab-${side}`)
    }
    const sized = box !== null
    if (sized !== wasSized) emit({ sized })
    wasSized = sized
  }

  const resizes = new ResizeObserver(measure)
  const observe = () => {
    resizes.disconnect()
    const tabs = ids.tabs.map((id) => document.getElementById(id)).filter((tab) => tab !== null)
    const lists = new Set(tabs.map((tab) => tab.closest('[role=tablist]')))
    for (const element of [...lists, ...tabs]) if (element) resizes.observe(element)
  }
  measure()
  observe()
  return {
    change(next, before) {
      ids = next
      measure()
      // Compared by content: a new array with the same ids keeps its observers, and a changed
      // `active` needs just the measurement.
      if (next.tabs.join() !== before.tabs.join()) observe()
    },
    detach: () => resizes.disconnect(),
  }
})

const sides = ['left', 'right', 'top', 'bottom', 'width', 'height'] as const

function boxInList(tab: HTMLElement, list: HTMLElement): Readonly<Record<(typeof sides)[number], number>> | null {
  const [tabBox, listBox] = [tab.getBoundingClientRect(), list.getBoundingClientRect()]
  // A list laid out 400 wide but drawn 200 wide gives 0.5, so a tab drawn 50 wide counts as 100. A
  // list without width gives NaN, which becomes 1.
  const scale = listBox.width / list.offsetWidth || 1 // of a dialog that is just opening, for example
  const [width, height] = [tabBox.width / scale, tabBox.height / scale]
  if (width === 0 || height === 0) return null
  // From the inner edge of the border, scrolled content included: tab at 130, list at 100,
  // scrolled by 20, border 1 gives 49.
  const left = (tabBox.left - listBox.left) / scale + list.scrollLeft - list.clientLeft
  const top = (tabBox.top - listBox.top) / scale + list.scrollTop - list.clientTop
  return { left, top, width, height, right: list.scrollWidth - left - width, bottom: list.scrollHeight - top - height }
}
