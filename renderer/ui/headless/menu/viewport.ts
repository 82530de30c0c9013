import { isRtl } from '../direction.tsx'
import { setStyleProps } from '../document/inline-style.ts'
import { activationDirection } from '../hover-intent.ts'
import { awaitAnimations, frameScheduler } from '../transition.ts'

/**
 * A menu with several buttons shows something else at each. When it moves between them, what it showed leaves while the
 * new content comes in, and the popup grows or shrinks to the new size. The style sheet makes it so:
 *
 * - The popup is `--popup-width` wide and `--popup-height` high, and has a transition for both.
 * - In the viewport, `[data-previous][data-ending-style]` and `[data-current][data-starting-style]` are where the two
 *   contents move to and from; `data-activation-direction` on the viewport tells where the new button lies.
 */
export interface ViewportFollower {
  /** The menu now stands at another button, with its content already drawn. */
  move(fromTriggerId: string, toTriggerId: string): void
  /** After every other change. */
  remember(): void
  stop(): void
}

export function followViewport(positioner: HTMLElement, popupId: string): ViewportFollower {
  const nextFrame = frameScheduler(window)
  const popup = document.getElementById(popupId)
  const viewport = positioner.querySelector<HTMLElement>('[data-menu-viewport]')
  if (!popup || !viewport) return { move() {}, remember() {}, stop() {} }

  const currentContent = () => viewport.querySelector<HTMLElement>(':scope > [data-current]')
  let isMoving = false
  let content = currentContent()
  let popupSize = sizeOf(popup)
  let contentSize = sizeOf(content)
  const remember = () => {
    if (isMoving) return
    content = currentContent()
    popupSize = sizeOf(popup)
    contentSize = sizeOf(content)
  }
  const observer = new ResizeObserver(() => remember())
  observer.observe(popup)

  /** Raised with every move, which ends the one before. */
  let generation = 0
  let finish = () => {}

  return {
    remember,
    move(fromTriggerId, toTriggerId) {
      const previous = content
      const [oldPopupSize, oldContentSize] = [isMoving ? sizeOf(popup) : popupSize, contentSize]
      finish()
      const mine = ++generation
      const next = currentContent()
      const newSize = sizeOf(popup)
      const [from, to] = [fromTriggerId, toTriggerId].map((id) => document.getElementById(id)?.getBoundingClientRect())
      isMoving = true
      content = next
      contentSize = sizeOf(next)

      // The positioner has its final size and place at once; in it, the popup grows away from the button.
      const freePositioner = setStyleProps(positioner, inPixels(newSize))
      const unpin = setStyleProps(popup, { position: 'absolute', ...farEdges(positioner) })
      const freePopup = setStyleProps(popup, popupVariables(oldPopupSize))
      // They have been measured already, and must not set out from there.
      const holds = [popup, next].map((element) => element && setStyleProps(element, { transition: 'none' }))
      const release = () => {
        for (const hold of holds) hold?.()
      }
      viewport.dataset.transitioning = ''
      if (from && to) viewport.dataset.activationDirection = activationDirection(from, to)
      const leaves = previous !== null && !previous.isConnected
      if (leaves) {
        previous.removeAttribute('data-current')
        previous.dataset.previous = ''
        previous.inert = true
        for (const element of previous.querySelectorAll('[id]')) element.removeAttribute('id') // the new ones may be alike
        setStyleProps(previous, { position: 'absolute', ...inPixels(oldContentSize) })
        viewport.prepend(previous)
        if (next) next.dataset.startingStyle = ''
      }
      finish = () => {
        finish = () => {}
        isMoving = false
        release()
        freePopup()
        unpin()
        freePositioner()
        if (leaves) previous.remove()
        next?.removeAttribute('data-starting-style')
        viewport.removeAttribute('data-transitioning')
        remember()
      }

      const isWanted = () => generation === mine && popup.isConnected
      // The browser animates only from a look that it has painted.
      nextFrame(() =>
        nextFrame(() => {
          if (!isWanted()) return
          release()
          setStyleProps(popup, popupVariables(newSize))
          next?.removeAttribute('data-starting-style')
          if (leaves) previous.dataset.endingStyle = ''
          const settle = ([animated, ...others]: ReadonlyArray<Element | null>) => {
            const done = () => (others.length > 0 ? settle(others) : finish())
            awaitAnimations(() => animated ?? null, nextFrame, isWanted, done)
          }
          settle([popup, previous, next])
        }),
      )
    },
    stop() {
      generation++
      observer.disconnect()
      finish()
    },
  }
}

interface Size {
  readonly width: number
  readonly height: number
}

const sizeOf = (element: HTMLElement | null): Size => ({
  width: element?.offsetWidth ?? 0,
  height: element?.offsetHeight ?? 0,
})

const inPixels = ({ width, height }: Size) => ({ width: `${width}px`, height: `${height}px` })

const popupVariables = ({ width, height }: Size) => ({ '--popup-width': `${width}px`, '--popup-height': `${height}px` })

/** Where a popup is held that lies above its button or to the left of it. */
function farEdges(positioner: HTMLElement) {
  const { side = 'bottom' } = positioner.dataset
  const isLeft = side === 'left' || side === (isRtl(positioner) ? 'inline-end' : 'inline-start')
  return { [side === 'top' ? 'bottom' : 'top']: '0', [isLeft ? 'right' : 'left']: '0' }
}
