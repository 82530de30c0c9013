/*
 * Runs the tracking on real elements, where layout, scrolling and the top layer take part. Each
 * test writes its markup first, since `track` looks up the popup by id and starts at once; then it
 * compares the rectangles on the screen, not the styles that were set.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { type AnchoredPlacement, type AnchoredPositionProps, buildPositionerArgs } from './placement.ts'
import { trackAnchoredPosition } from './track.ts'

afterEach(() => document.body.replaceChildren())

const find = (id: string) => document.getElementById(id)!

function track(props: AnchoredPositionProps) {
  const placements: Array<AnchoredPlacement> = []
  const args = buildPositionerArgs(
    { align: 'start', ...props },
    { side: 'bottom', triggerId: 'anchor', arrowId: 'arrow' },
  )
  onTestFinished(trackAnchoredPosition(find('popup'), args, (placement) => placements.push(placement)).stop)
  // Gives [0, 0] when the popup's top left corner touches the anchor's bottom left one; rounding
  // lets fractions of a pixel pass.
  const offset = () => {
    const [popup, anchor] = [find('popup').getBoundingClientRect(), find('anchor').getBoundingClientRect()]
    return [popup.left - anchor.left, popup.top - anchor.bottom].map(Math.round)
  }
  return { placements, offset }
}

/**
 * The inline resets undo what browsers give a popover by default, such as a border and automatic
 * margins, which would shift it.
 */
const popup =
  '<div id="popup" popover="manual" style="position:absolute;inset:auto;margin:0;border:0;padding:0;width:50px;height:40px"></div>'

test('a popup stays beside its anchor, whatever moves that', async () => {
  document.body.innerHTML = `
    <div id="scroller" style="height:100px;overflow:auto;margin:30px">
      <div id="anchor" style="width:60px;height:20px;margin-top:40px"></div> <div style="height:900px"></div>
    </div> ${popup} <div style="height:3000px"></div>`
  find('popup').showPopover()
  const { placements, offset } = track({})
  // Not waited for: the first placement has to be done when `track` returns. The later ones follow
  // a change with a delay.
  expect(offset()).toEqual([0, 0])
  expect(placements).toEqual([{ side: 'bottom', align: 'start', anchorHidden: false, arrowUncentered: false }])

  window.scrollTo(0, 10)
  await vi.waitFor(() => expect(offset()).toEqual([0, 0]))
  find('scroller').scrollTop = 20
  await vi.waitFor(() => expect(offset()).toEqual([0, 0]))
  find('anchor').style.marginLeft = '90px' // no event tells
  await vi.waitFor(() => expect(offset()).toEqual([0, 0]))
  // The anchor ends 60 pixels down the scroller's content, so 70 hides it completely, while the 20
  // before left it in view.
  find('scroller').scrollTop = 70
  await vi.waitFor(() => expect(placements.at(-1)!.anchorHidden).toBe(true))
})

test('outside of the top layer, coordinates count as the elements around the popup have it', () => {
  // One pixel of the popup's own coordinates is drawn as two here, and they begin inside a border
  // that is drawn 6 wide.
  document.body.innerHTML = `
    <div style="position:relative;left:30px;top:20px;border:3px solid;width:300px;height:200px;scale:2;transform-origin:0 0">
      <div id="anchor" style="width:60px;height:20px"></div> ${popup}
    </div>`
  // With the attribute, a popup that isn't open would not be displayed and have no size.
  find('popup').removeAttribute('popover')
  expect(track({ topLayer: false }).offset()).toEqual([0, 0])
})
