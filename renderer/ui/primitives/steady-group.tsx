import type { ComponentChildren } from 'preact'
import { Port, port } from '#platform/page/index.ts'

const STILL_MS = 500
const LOOK_EVERY_MS = 100

/**
 * Holds buttons that allow something. They take no press before they have stood still in view for a moment: who was about
 * to press something else, or to type on, hasn't read what has come up there.
 */
export const SteadyGroup = ({ children }: { readonly children: ComponentChildren }) => (
  <Port of={WaitForStandstill}>
    {/* biome-ignore lint/a11y/useSemanticElements: a fieldset that is disabled takes the focus from its buttons */}
    <div role="group" class="vx-steady-group">
      {children}
    </div>
  </Port>
)

const WaitForStandstill = port('ui/WaitForStandstill', (group) => {
  let place = ''
  let stillSince = 0
  let lookedAt = 0
  const look = () => {
    const now = performance.now()
    const { x, y, width, height } = group.getBoundingClientRect()
    const found = `${x} ${y} ${width} ${height}`
    // In a hidden window nothing looks, and nobody sees what comes up.
    if (found !== place || now - lookedAt > STILL_MS) stillSince = now
    place = found
    lookedAt = now
    const isSteady = now - stillSince >= STILL_MS
    if (isSteady) group.removeAttribute('aria-disabled')
    else group.setAttribute('aria-disabled', 'true')
    return isSteady
  }
  const refuse = (event: Event) => {
    if (look()) return
    event.preventDefault()
    event.stopPropagation()
  }
  look()
  const timer = setInterval(look, LOOK_EVERY_MS)
  group.addEventListener('click', refuse, { capture: true })
  return {
    detach() {
      clearInterval(timer)
      group.removeEventListener('click', refuse, { capture: true })
    },
  }
})
